import { EventEmitter } from "node:events";
import { beforeEach, expect, test, vi } from "vitest";
import type { MenuItemTemplate } from "../platform/menus.ts";
import { createDesktopTray, type DesktopTray } from "./tray.ts";
import type { TrayMenuOptions } from "./tray-menu.ts";

const noPorts: TrayMenuOptions["ports"] = {
  entries: [],
  error: null,
  forwards: [],
  portRuntimeLabel: "harbor",
  status: "connected",
};
const actions = { onOpen: vi.fn(), onOpenSettings: vi.fn(), onOpenUrl: vi.fn(), onQuit: vi.fn() };
const icon = {
  setContextMenu: vi.fn<(menu: MenuItemTemplate[]) => void>(),
  setToolTip: vi.fn<(text: string) => void>(),
};
const Tray = vi.fn(function Tray() {
  return icon;
});
/** The events of the current menu. */
const events = new EventEmitter();
let ports: TrayMenuOptions["ports"];
let selectedAlias: string | null;
let tray: DesktopTray;

beforeEach(() => {
  vi.clearAllMocks();
  events.removeAllListeners();
  ports = noPorts;
  selectedAlias = "harbor";
  tray = createTray("darwin");
  tray.create();
});

function createTray(platform: NodeJS.Platform): DesktopTray {
  return createDesktopTray({
    ...actions,
    appName: "Orvane",
    getPorts: () => ports,
    getSelectedAlias: () => selectedAlias,
    iconPath: "tray.png",
    native: {
      Menu: {
        buildFromTemplate: (template: MenuItemTemplate[]) => Object.assign(template, { on: events.on.bind(events) }),
      },
      nativeImage: { createFromPath: (path: string) => path },
      Tray,
    } as never,
    platform,
  });
}

const items = () => icon.setContextMenu.mock.lastCall![0];
const labels = () => items().map(({ label, enabled }) => (label && enabled === false ? `(${label})` : (label ?? "-")));
const choose = (label: string) =>
  items()
    .find((item) => item.label === label)
    ?.click?.(null, null, null);

test("the menu lists the ports forwarded to localhost, in order, and opens web pages", () => {
  ports = {
    ...noPorts,
    portRuntimeLabel: "tidewatch",
    forwards: [
      { remotePort: 8080, localPort: 8080, protocol: "http" },
      { remotePort: 80, localPort: 5000, protocol: "https" },
      { remotePort: 5432, localPort: 5432, protocol: null },
    ],
  } as never;
  tray.refresh();
  expect(labels()).toEqual([
    "(Selected project: harbor)",
    "(Port runtime: tidewatch)",
    "80 -> localhost:5000 (https)",
    "(5432 -> localhost:5432)",
    "8080 -> localhost:8080 (http)",
    ...["-", "Open", "Settings…", "-", "Quit"],
  ]);
  choose("80 -> localhost:5000 (https)");
  expect(actions.onOpenUrl).toHaveBeenCalledWith("https://localhost:5000/");
});

test.each([
  [{ portRuntimeLabel: null }, "harbor", "Waiting for the selected box…"],
  [{ portRuntimeLabel: null }, null, "Select a thread or Template box to forward its ports."],
  [{ status: "error" }, "harbor", "Ports unavailable."],
  [{ status: "stale", error: "offline" }, "harbor", "Control plane reconnecting: offline"],
  [{ status: "waiting" }, "harbor", "Waiting for the selected box…"],
  [{ entries: [{ status: "conflict" }] }, "harbor", "Port conflicts detected"],
  [{}, "harbor", "No forwarded ports"],
])("without forwarded ports, the menu says why: %j", (state, alias, message) => {
  ports = { ...noPorts, ...state } as never;
  selectedAlias = alias;
  tray.refresh();
  expect(labels()).toContain(`(${message})`);
});

test("an open menu toggles the current computer access, and each Stop ends its own command", () => {
  const menu = {
    statusLine: "Computer access: on",
    onToggle: vi.fn(),
    alwaysAllowLine: null,
    onAlwaysAllow: vi.fn(),
    running: [
      { label: "npm test", onStop: vi.fn() },
      { label: "make", onStop: vi.fn() },
    ],
    pendingCount: 1,
  };
  tray.setAttentionCount(2);
  tray.setComputerAccessMenu(menu);
  expect(icon.setToolTip).toHaveBeenLastCalledWith("Orvane (3 items awaiting input)");
  expect(labels().slice(2, 8)).toEqual(["-", "Computer access: on", "(npm test)", "Stop", "(make)", "Stop"]);
  const open = items();
  tray.setComputerAccessMenu({ ...menu, onToggle: vi.fn() });
  open[3]?.click?.(null, null, null);
  expect(menu.onToggle).not.toHaveBeenCalled();
  open[7]?.click?.(null, null, null);
  expect(menu.running.map(({ onStop }) => onStop.mock.calls.length)).toEqual([0, 1]);

  tray.setComputerAccessMenu(null);
  open[3]?.click?.(null, null, null);
  tray.setAttentionCount(1);
  expect(icon.setToolTip).toHaveBeenLastCalledWith("Orvane (1 item awaiting input)");
  tray.setAttentionCount(0);
  expect(icon.setToolTip).toHaveBeenLastCalledWith("Orvane");
});

test("a menu that somebody has open stays until they have chosen", async () => {
  events.emit("menu-will-show");
  selectedAlias = "tidewatch";
  tray.refresh();
  expect(labels()).toContain("(Selected project: harbor)");
  events.emit("menu-will-close");
  choose("Open");
  expect(actions.onOpen).toHaveBeenCalled();
  await vi.waitFor(() => expect(labels()).toContain("(Selected project: tidewatch)"));
});

test("only macOS has a tray icon", () => {
  const elsewhere = createTray("linux");
  elsewhere.create();
  elsewhere.setAttentionCount(1);
  expect(Tray).toHaveBeenCalledTimes(1);
});
