import type { DesktopPortState } from "../bridge/contract/port-state.ts";
import type { ComputerAccessMenu } from "../computer-access/runtime/build-computer-access-menu.ts";
import type { MenuItemTemplate } from "../platform/menus.ts";
import { buildForwardLocalUrl, formatForwardMenuLabel } from "../ports/entries/forward-labels.ts";
import { actionItem, SEPARATOR } from "./menu-items.ts";

export interface TrayMenuOptions {
  /** Called again when an item is chosen, since an open menu can be out of date. */
  getComputerAccessMenu(): ComputerAccessMenu | null;
  onOpen(): void;
  onOpenSettings(): void;
  onOpenUrl(url: string): void;
  onQuit(): void;
  /** The ports forwarded to localhost, which needn't be the selected machine's. */
  ports: Pick<DesktopPortState, "entries" | "error" | "forwards" | "portRuntimeLabel" | "status">;
  selectedAlias: string | null;
}

export function buildTrayMenuTemplate(options: TrayMenuOptions): MenuItemTemplate[] {
  const { ports, selectedAlias } = options;
  const { portRuntimeLabel } = ports;
  return [
    note(selectedAlias ? `Selected project: ${selectedAlias}` : "No project selected"),
    ...(portRuntimeLabel && portRuntimeLabel !== selectedAlias ? [note(`Port runtime: ${portRuntimeLabel}`)] : []),
    ...buildPortItems(options),
    ...buildComputerAccessItems(options.getComputerAccessMenu),
    SEPARATOR,
    actionItem("Open", options.onOpen),
    actionItem("Settings…", options.onOpenSettings),
    SEPARATOR,
    actionItem("Quit", options.onQuit),
  ];
}

function buildPortItems({ onOpenUrl, ports, selectedAlias }: TrayMenuOptions): MenuItemTemplate[] {
  if (ports.forwards.length === 0) return [note(explainMissingPorts(ports, selectedAlias))];
  return ports.forwards
    .toSorted((left, right) => left.remotePort - right.remotePort || (left.localPort ?? 0) - (right.localPort ?? 0))
    .map((forward) => {
      const url = buildForwardLocalUrl(forward);
      return actionItem(formatForwardMenuLabel(forward), url && (() => onOpenUrl(url)));
    });
}

function explainMissingPorts(
  { entries, error, portRuntimeLabel, status }: TrayMenuOptions["ports"],
  selectedAlias: string | null,
): string {
  const waiting = "Waiting for the selected box…";
  if (!portRuntimeLabel) return selectedAlias ? waiting : "Select a thread or Template box to forward its ports.";
  if (status === "error") return error ? `Ports unavailable: ${error}` : "Ports unavailable.";
  if (status === "stale") return error ? `Control plane reconnecting: ${error}` : "Control plane reconnecting…";
  if (status !== "connected") return waiting;
  return entries.some((entry) => entry.status === "conflict") ? "Port conflicts detected" : "No forwarded ports";
}

function buildComputerAccessItems(getMenu: TrayMenuOptions["getComputerAccessMenu"]): MenuItemTemplate[] {
  const menu = getMenu();
  if (!menu) return [];
  return [
    SEPARATOR,
    actionItem(menu.statusLine, () => getMenu()?.onToggle()),
    ...(menu.alwaysAllowLine ? [actionItem(menu.alwaysAllowLine, () => getMenu()?.onAlwaysAllow())] : []),
    // Not in a submenu: stopping an agent's command must take one look and one click.
    ...menu.running.flatMap(({ label, onStop }) => [note(label), actionItem("Stop", onStop)]),
  ];
}

function note(label: string): MenuItemTemplate {
  return actionItem(label, null);
}
