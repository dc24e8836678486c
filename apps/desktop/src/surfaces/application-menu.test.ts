/*
 * Drives the real application menu, with its real actions and debug options, against fakes for the
 * windows, the updater and the platform. The fake platform hands the template back unchanged and
 * records it, so tests look up items by label in the newest menu and click them directly. A click
 * may replace the menu, so items are looked up afresh each time. The fakes are shared by the
 * tests; before each one their recorded calls are cleared and a new menu is created.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { MenuItemTemplate } from "../platform/menus.ts";
import { createUnavailableDesktopUpdater } from "../updates/desktop-updater.ts";
import { type ApplicationMenu, createApplicationMenu } from "./application-menu.ts";
import { createDebugOptions } from "./debug-options.ts";

const workbench = { webContents: { focus: vi.fn(), zoomFactor: 1 } };
const windows = {
  getMainWindow: () => workbench as never,
  isFindBarPage: vi.fn(() => false),
  reloadWindow: vi.fn(),
  requestMainWindowEvent: vi.fn(),
  showMainWindow: vi.fn(),
  showsWebApplication: vi.fn(() => true),
  syncMainWindowZoom: vi.fn(),
};
/**
 * Starts from the updater that can do nothing and makes it available, since the menu otherwise has
 * no item about updates.
 */
const updater = { ...createUnavailableDesktopUpdater(), isAvailable: () => true, requestQuitAndInstall: vi.fn() };
const requestAppQuit = vi.fn();
const closeCodexTerminals = vi.fn(async () => {});
const forgetSession = vi.fn(async () => {});
const embeddedIde = { ownsWebContents: vi.fn(() => false), reload: vi.fn(() => true) };
/**
 * Stands for the focused page. It is a plain object, so a test reads the zoom from the same
 * property that the action sets.
 */
const page = { zoomFactor: 1 };
/**
 * Receives each menu that is set, which makes its last call the menu on show and its number of
 * calls the number of rebuilds.
 */
const shown = vi.fn<(menu: MenuItemTemplate[]) => void>();
let isReady: boolean;
let menu: ApplicationMenu;

beforeEach(() => {
  vi.clearAllMocks();
  isReady = true;
  menu = createApplicationMenu({
    app: { getName: () => "Orvane", isReady: () => isReady },
    closeCodexTerminals,
    debugOptions: createDebugOptions({
      // Looks up the variable only when called. The debug options are created before the menu they
      // refresh, so passing the method directly would fail or reach the menu of an earlier test.
      refreshApplicationMenu: () => menu.refreshApplicationMenu(),
      sendMainWindowEvent: () => {},
    }),
    embeddedIde,
    forgetSession,
    // With no alias from the client, the machine shown in these tests comes only from what the
    // page reports.
    getSelectedAlias: () => null,
    getWindowRuntime: () => windows,
    mainWindowServices: {
      ensureSettingsWindow: vi.fn(),
      requestDeleteSelectedDesktopProject: vi.fn(),
      requestNewDesktopProject: vi.fn(),
    },
    Menu: { buildFromTemplate: (template) => template as never, setApplicationMenu: shown as never },
    platform: "linux",
    quit: { requestAppQuit },
    updater,
    webContents: { getFocusedWebContents: () => page as never },
  });
});

/**
 * Follows the labels through the menu set last. It throws when a step is missing, so merely
 * finding an item already proves that it is there.
 */
function find(...path: string[]): MenuItemTemplate {
  let items = shown.mock.lastCall?.[0];
  let found: MenuItemTemplate | undefined;
  for (const label of path) {
    found = items?.find((item) => item.label === label);
    items = found?.submenu;
  }
  if (!found) throw new Error(`No item ${path.join(" > ")}.`);
  return found;
}

/**
 * Clicks with the state that a checkbox would have afterwards. The window is left undefined, as if
 * the click came without one.
 */
const choose = (path: string[], checked = true) => find(...path).click?.({ checked }, undefined, {});

const running = {
  alias: "web",
  powerState: "running",
  provider: "e2b",
  resetTargetInstanceId: null,
  resetTargetLabel: "Web box",
} as const;

test("the first menu shows what the page has reported before the platform was ready", () => {
  // The report must be kept although no menu may be set yet. The direct build below doesn't ask
  // whether the platform is ready, so it works with this flag still false.
  isReady = false;
  menu.updateSelectedForgebayMenuState(running);
  expect(shown).not.toHaveBeenCalled();
  menu.buildApplicationMenu();
  expect(find("Machine", "Web box")).toBeDefined();
});

test("naming the same alias again keeps its machine's details, and another alias clears them", () => {
  menu.updateSelectedForgebayMenuState(running);
  menu.syncSelectedForgebayMenuAlias(" web ");
  // The spaces are trimmed, so the alias is the same and no second menu is set.
  expect(shown).toHaveBeenCalledTimes(1);
  menu.syncSelectedForgebayMenuAlias("api");
  expect(find("Machine", 'Project "api"')).toBeDefined();
  // The new alias has neither provider nor power state, so the previous machine's running state
  // must not leave the reset enabled.
  expect(find("Machine", "Reset (stop processes)…").enabled).toBe(false);
  // Trimmed, this is empty and counts as no alias.
  menu.syncSelectedForgebayMenuAlias(" ");
  expect(find("Machine", "No machine selected")).toBeDefined();
});

test("switching a log category leaves the others as they are, and the menu shows it at once", () => {
  menu.buildApplicationMenu();
  const isOn = (label: string) => find("View", "Diagnostics", label).checked;
  choose(["View", "Diagnostics", "Enable Daemon Logs"]);
  choose(["View", "Diagnostics", "Enable Workbench Logs"]);
  // The second click has to start from the categories already on, not from those of the first
  // menu.
  expect([isOn("Enable Workbench Logs"), isOn("Enable Daemon Logs")]).toEqual([true, true]);
  choose(["View", "Diagnostics", "Enable Workbench Logs"], false);
  expect([isOn("Enable Workbench Logs"), isOn("Enable Daemon Logs")]).toEqual([false, true]);
});

test("Reload reloads the embedded editor while that has the focus, and Show Workbench takes the focus back", () => {
  menu.buildApplicationMenu();
  choose(["View", "Force Reload"]);
  expect(windows.reloadWindow).toHaveBeenCalledWith(null, { ignoreCache: true, source: "application-menu" });
  // Holds for one question only, so the editor has the focus just for the next choice.
  embeddedIde.ownsWebContents.mockReturnValueOnce(true);
  choose(["View", "Reload"]);
  expect(embeddedIde.reload).toHaveBeenCalledWith({ ignoreCache: false });
  // Still the one call from Force Reload, so the second reload went to the editor alone.
  expect(windows.reloadWindow).toHaveBeenCalledTimes(1);
  choose(["File", "Show Workbench"]);
  // The editor didn't have the focus here, so there is nothing to take back.
  expect(workbench.webContents.focus).not.toHaveBeenCalled();
  embeddedIde.ownsWebContents.mockReturnValueOnce(true);
  choose(["File", "Show Workbench"]);
  expect(workbench.webContents.focus).toHaveBeenCalled();
});

test("two zoom steps make one of Electron's zoom levels, and the main window adapts to each step", () => {
  menu.buildApplicationMenu();
  choose(["View", "Zoom In"]);
  choose(["View", "Zoom In"]);
  // Each step multiplies the zoom by the square root of 1.2, about 1.095. Two steps in give 1.2,
  // and one step out returns to about 1.095.
  expect(page.zoomFactor).toBeCloseTo(1.2);
  choose(["View", "Zoom Out"]);
  expect(page.zoomFactor).toBeCloseTo(1.2 ** 0.5);
  choose(["View", "Actual Size"]);
  expect(page.zoomFactor).toBe(1);
  expect(windows.syncMainWindowZoom).toHaveBeenCalledTimes(4);
  // The find bar has the focus for this step. Its own zoom stays at 1, and the workbench goes from
  // 1 to about 1.095 instead.
  windows.isFindBarPage.mockReturnValueOnce(true);
  choose(["View", "Zoom In"]);
  expect([page.zoomFactor, workbench.webContents.zoomFactor]).toEqual([1, 1.2 ** 0.5]);
});

test("sign-out waits until the terminals are closed, or fail to close", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  // Kept open by hand, so the test can look at the time between the click and the end of closing.
  const closing = Promise.withResolvers<void>();
  closeCodexTerminals.mockReturnValueOnce(closing.promise);
  menu.buildApplicationMenu();
  choose(["File", "Sign Out"]);
  expect(windows.requestMainWindowEvent).not.toHaveBeenCalled();
  // Even a failure to close ends the wait, so a stuck terminal can't keep anyone signed in.
  closing.reject(new Error("stuck"));
  await vi.waitFor(() => expect(windows.requestMainWindowEvent).toHaveBeenCalledWith("desktop-auth:request-sign-out"));
});

test("signs out even if the web application can't be reached", async () => {
  menu.buildApplicationMenu();
  const signOut = async () => {
    choose(["File", "Sign Out"]);
    await vi.waitFor(() => expect(windows.requestMainWindowEvent).toHaveBeenCalled());
    // Cleared so that the next wait sees only its own request; an old one would let it pass at
    // once.
    windows.requestMainWindowEvent.mockClear();
  };
  await signOut();
  expect(forgetSession).not.toHaveBeenCalled();
  // Only in this case is the session forgotten from here. The page is sent the request both times.
  windows.showsWebApplication.mockReturnValueOnce(false);
  await signOut();
  expect(forgetSession).toHaveBeenCalledOnce();
});

test("a restart to update quits only if the updater accepts it", () => {
  // The inner call still reaches the real method, as the spy has no return value yet at that
  // moment. The phase has to be set before the menu is built, which reads it.
  vi.spyOn(updater, "getState").mockReturnValue({ ...updater.getState(), phase: "ready" });
  menu.buildApplicationMenu();
  // The updater refuses the first request and accepts the second.
  updater.requestQuitAndInstall.mockReturnValueOnce(false).mockReturnValueOnce(true);
  choose(["File", "Restart to Update…"]);
  expect(requestAppQuit).not.toHaveBeenCalled();
  choose(["File", "Restart to Update…"]);
  expect(requestAppQuit).toHaveBeenCalledWith({ allowRelaunch: true, source: "application-menu-update" });
});
