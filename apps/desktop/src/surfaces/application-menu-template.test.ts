/*
 * Builds menu templates from plain options and checks them as data, so nothing here needs a real
 * platform menu. One helper fills in defaults for the options that a test doesn't care about,
 * another follows labels down to a submenu, and two more reduce items to what can be read or
 * chosen. The tests compare these short lists for the selected machine, the updater's phase, the
 * page's debug items and the shortcuts.
 */
import { expect, test, vi } from "vitest";
import type { MenuItemTemplate } from "../platform/menus.ts";
import type { ApplicationMenuOptions } from "./application-menu-options.ts";
import { buildApplicationMenuTemplate } from "./application-menu-template.ts";

/**
 * Also the default of every build, so a test that passes no state gets a menu without a machine.
 */
const noMachine = {
  alias: null,
  powerState: null,
  provider: null,
  resetTargetInstanceId: null,
  resetTargetLabel: null,
};
const running = { ...noMachine, alias: "web", powerState: "running", provider: "e2b" } as const;

/**
 * The given options are spread last, so a test can replace any default. Passing an action as
 * undefined takes it away, which is how the update tests drop one.
 */
function build(options: Partial<ApplicationMenuOptions>): MenuItemTemplate[] {
  return buildApplicationMenuTemplate({
    appName: "Orvane",
    desktopDebugLogCategories: [],
    desktopUpdaterPhase: "idle",
    onDeleteSelectedProject: () => {},
    onOpenProjectSettings: () => {},
    onOpenSettings: () => {},
    onRebootSelectedForgebay: () => {},
    onResetSelectedForgebay: () => {},
    onSignOut: () => {},
    platform: "linux",
    rendererDebugMenuItems: [],
    selectedForgebayAlias: null,
    selectedForgebayState: noMachine,
    supportImpersonationState: null,
    transcriptProvenanceDebugEnabled: false,
    ...options,
  });
}

function submenu(items: MenuItemTemplate[], ...path: string[]): MenuItemTemplate[] {
  // A label that isn't found gives an empty list, not an error, so a missing submenu shows up as a
  // failed comparison.
  return path.reduce((menu, label) => menu.find((item) => item.label === label)?.submenu ?? [], items);
}

/** What a person can read and choose; a separator is a dash. */
const readable = (items: MenuItemTemplate[]) => items.map(({ label, type }) => (type === "separator" ? "-" : label));
/**
 * Both conditions matter: an item with a role has no click of its own here and is left out, and so
 * is an item that is disabled.
 */
const choosable = (items: MenuItemTemplate[]) => readable(items.filter(({ click, enabled }) => click && enabled));

const [remove, settings] = ["Delete This Project…", "Project Settings…"];
const [reset, reboot] = ["Reset (stop processes)…", "Reboot (restart machine)…"];

// Each row gives a name, the options, the lines expected above the separator, and the actions that
// can be chosen in File and Machine, in menu order. Sleeping rules out only the reset. An unknown
// power state rules out the reboot too, but not deletion, which needs just an alias and the
// provider. With only the client's alias the provider is null, so the project's settings alone
// remain.
test.each<[string, Partial<ApplicationMenuOptions>, string[], string[]]>([
  ["none", {}, ["No machine selected"], []],
  ["running", { selectedForgebayState: running }, ['Project "web"'], [remove, settings, reset, reboot]],
  [
    "sleeping, of a known instance",
    { selectedForgebayState: { ...running, powerState: "sleeping", resetTargetInstanceId: "i-1" } },
    ['Forgebay "i-1"', "Wake this machine to reset"],
    [remove, settings, reboot],
  ],
  [
    "in an unknown state, with a name of its own",
    { selectedForgebayState: { ...running, powerState: null, resetTargetInstanceId: "i-1", resetTargetLabel: "Box" } },
    ["Box"],
    [remove, settings],
  ],
  ["known only by alias", { selectedForgebayAlias: "api" }, ['Project "api"'], [settings]],
])("shows the selected machine and its actions: %s", (_name, options, description, actions) => {
  const template = build(options);
  const machine = submenu(template, "Machine");
  // Reset and reboot stay in the menu in every case; only whether they can be chosen differs.
  expect(readable(machine)).toEqual([...description, "-", reset, reboot]);
  const chosen = choosable([...submenu(template, "File"), ...machine]);
  // These two don't depend on the machine, so they would only repeat in every row.
  expect(chosen.filter((label) => label !== "Settings…" && label !== "Sign Out")).toEqual(actions);
});

test("a reset names the machine's instance if it is known", () => {
  const onResetSelectedForgebay = vi.fn();
  // Without an instance the target is the alias alone, and with one it carries both, so the two
  // clicks must give two different targets in this order.
  for (const resetTargetInstanceId of [null, "i-1"]) {
    const template = build({ onResetSelectedForgebay, selectedForgebayState: { ...running, resetTargetInstanceId } });
    submenu(template, "Machine")
      .find(({ label }) => label === reset)
      ?.click?.({}, undefined, {});
  }
  expect(onResetSelectedForgebay.mock.calls).toEqual([[{ alias: "web" }], [{ alias: "web", instanceId: "i-1" }]]);
});

const updates = { onCheckForUpdates: () => {}, onQuitAndInstallUpdate: () => {} };

// The third value is left out where no item is expected, because both the label and the enabled
// state are then undefined. A failed update offers the check again, as does a finished download
// that has no action to install it. Without the action to check there is no item at all, even when
// an update is ready.
test.each<[Partial<ApplicationMenuOptions>, string | undefined, boolean?]>([
  [{ ...updates, desktopUpdaterPhase: "error" }, "Check for Updates…", true],
  [{ ...updates, desktopUpdaterPhase: "downloading" }, "Downloading Update…", false],
  [{ ...updates, desktopUpdaterPhase: "ready" }, "Restart to Update…", true],
  [{ ...updates, onQuitAndInstallUpdate: undefined, desktopUpdaterPhase: "ready" }, "Check for Updates…", true],
  [{ ...updates, onCheckForUpdates: undefined, desktopUpdaterPhase: "ready" }, undefined],
])("labels the item about updates for %j", (options, label, enabled) => {
  // Matches all of the item's labels, since each of them contains this word, whatever the phase.
  const item = submenu(build(options), "File").find((candidate) => candidate.label?.includes("Update"));
  expect([item?.label, item?.enabled]).toEqual([label, enabled]);
});

test("the page's debug items stand in their groups, and a click reports their new state", () => {
  const onToggleRendererDebugMenuItem = vi.fn();
  // The shared part of three items; each adds its id, label and group, and one overrides the
  // enabled state.
  const item = { type: "checkbox", checked: false, enabled: true } as const;
  const template = build({
    desktopDebugLogCategories: ["daemon"],
    onToggleRendererDebugMenuItem,
    rendererDebugMenuItems: [
      { ...item, id: "grid", label: "Grid", group: "diagnostics" },
      { ...item, id: "inspector", label: "Inspector", group: "toolWindows" },
      { ...item, id: "off", label: "Off", group: "toolWindows", enabled: false },
    ],
    supportImpersonationState: { canImpersonate: true, isActive: true },
  });
  // Only the end of the menu is compared, so items placed before these groups can change without
  // breaking this test.
  expect(readable(submenu(template, "View")).slice(-3)).toEqual(["Tool Windows", "-", "Diagnostics"]);
  const diagnostics = submenu(template, "View", "Diagnostics");
  const first = ["Switch Support Session…", "-", "Show Transcript Provenance", "Grid", "-"];
  expect(readable(diagnostics).slice(0, 5)).toEqual(first);
  // The log category passed in is the only thing switched on: provenance is off by default and the
  // page's items are unchecked.
  expect(readable(diagnostics.filter(({ checked }) => checked))).toEqual(["Enable Daemon Logs"]);
  const toolWindows = submenu(template, "View", "Tool Windows");
  expect(choosable(toolWindows)).toEqual(["Inspector"]);
  // The click gets the state after the toggle. The template itself still says unchecked, so the
  // true that is reported must come from the clicked item.
  toolWindows[0]?.click?.({ checked: true }, undefined, {});
  expect(onToggleRendererDebugMenuItem).toHaveBeenCalledWith("inspector", true);
});

test.each(["darwin", "linux"] as const)("on %s the menu uses none of the page's shortcuts", (platform) => {
  // Goes down through every level, since a shortcut in a nested submenu would take the key press
  // just as well.
  const flatten = (items: MenuItemTemplate[]): MenuItemTemplate[] =>
    items.flatMap((item) => [item, ...flatten(item.submenu ?? [])]);
  const items = flatten(build({ platform }));
  const keys = items.map(({ accelerator }) => accelerator).filter(Boolean);
  // Without this, a menu that had lost its shortcuts would pass the next check with an empty list.
  expect(keys.length).toBeGreaterThan(5);
  // Finds keys that end in +N or +P, and those with Shift that end in +F. The pattern doesn't look
  // at the other modifiers.
  expect(keys.filter((key) => /\+[NP]$|Shift.*\+F$/.test(key ?? ""))).toEqual([]);
  // On macOS the empty string must be there, as leaving the key out would bring back the default
  // shortcut. On Linux the File menu has no close item, hence undefined.
  expect(items.find(({ role }) => role === "close")?.accelerator).toBe(platform === "darwin" ? "" : undefined);
});
