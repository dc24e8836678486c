/*
 * Builds the Machine menu from the settled alias and the page's report: a line that names the
 * machine, a hint if it sleeps, and the two actions. Both actions share one target, which exists
 * only if enough is known about the machine.
 */
import type { MenuItemTemplate } from "../platform/menus.ts";
import type { ApplicationMenuOptions, SelectedForgebayMenuState } from "./application-menu-options.ts";
import { actionItem, SEPARATOR } from "./menu-items.ts";

/** The items to reset and reboot the machine. A sleeping one can't be reset, since it has no processes to stop. */
export function buildMachineMenuTemplate(
  alias: string | null,
  { onRebootSelectedForgebay, onResetSelectedForgebay, selectedForgebayState }: ApplicationMenuOptions,
): MenuItemTemplate[] {
  const { powerState, provider, resetTargetInstanceId: instanceId } = selectedForgebayState;
  // Alias, this provider and a known power state are all required. An unknown instance is left out
  // of the target: alias "web" with instance "i-1" gives both, without one just the alias.
  const target = alias && provider === "e2b" && powerState ? { alias, ...(instanceId && { instanceId }) } : null;
  const canReset = target && powerState === "running" && onResetSelectedForgebay;
  // Any known power state will do, so a sleeping machine can be rebooted though not reset.
  const canReboot = target && onRebootSelectedForgebay;
  return [
    actionItem(describeTarget(alias, selectedForgebayState), null),
    ...(powerState === "sleeping" ? [actionItem("Wake this machine to reset", null)] : []),
    SEPARATOR,
    actionItem("Reset (stop processes)…", canReset && (() => onResetSelectedForgebay(target))),
    actionItem("Reboot (restart machine)…", canReboot && (() => onRebootSelectedForgebay(target))),
  ];
}

function describeTarget(
  alias: string | null,
  { resetTargetInstanceId, resetTargetLabel }: SelectedForgebayMenuState,
): string {
  // The most specific name wins: the label, then the instance, then the alias. An empty label
  // falls through to the next.
  if (resetTargetLabel) return resetTargetLabel;
  if (resetTargetInstanceId) return `Forgebay "${resetTargetInstanceId}"`;
  return alias ? `Project "${alias}"` : "No machine selected";
}
