/*
 * Checks how single sections of the settings are patched and reset, and how the state for pages is
 * built. Two complete sets of Linux settings serve as fixtures: the defaults, and an edited set
 * that differs from them in each section, so that a change that spills over into another section
 * is noticed. The tests of the state pass partial or null settings instead and rely on
 * normalisation to fill in the rest.
 */
import { expect, test } from "vitest";
import { createDefaultDesktopSettings, normalizeDesktopSettings } from "./desktop-settings.ts";
import {
  applyDesktopSettingsPatch,
  buildDesktopSettingsPayload,
  type DesktopSettingsState,
  resetDesktopSettingsSection,
} from "./settings-state.ts";

/**
 * The platform is fixed because the default font depends on it: the typography case below expects
 * the size 14, which macOS wouldn't give.
 */
const defaults = createDefaultDesktopSettings("linux");
/** Differs from the defaults in every section. */
const edited = normalizeDesktopSettings(
  {
    localPreviews: [
      { alias: "a", computeProvider: "e2b", executionInstanceId: "i", projectFingerprint: "p", ports: [3000] },
    ],
    app: {
      general: { serverBaseUrl: "localhost:1" },
      appearance: { themeMode: "dark" },
      notifications: { playSound: false },
      browser: { passkeyForwarding: true },
      workbench: { defaultLayout: "agent", codex: { followUpMode: "steer" }, threadList: { showProviderLogos: true } },
    },
    terminal: {
      appearance: { fontSize: 20 },
      colorScheme: { mode: "light", backgroundOverrides: { "tango-dark": "#111111", "tango-light": "#eeeeee" } },
      behavior: { scrollback: 2000, bell: { visual: false } },
    },
  },
  "linux",
);

// Each row has a section, the patch, the section's place in the settings and its expected content.
// The bell is merged, so its edited `visual` survives, whereas `backgroundOverrides` is replaced
// as a whole: both tango entries go. A `threadList` that isn't an object leaves the edited one
// alone, and the font size "big" gives the default 14, not the previous 20.
test.each([
  [
    "terminalBehavior",
    { bell: { audible: false } },
    "/terminal/behavior",
    { ...edited.terminal.behavior, bell: { ...edited.terminal.behavior.bell, audible: false } },
  ],
  [
    "appWorkbench",
    { codex: { followUpMode: "queue" }, threadList: "x" },
    "/app/workbench",
    { ...edited.app.workbench, codex: { followUpMode: "queue" } },
  ],
  [
    "terminalColors",
    { backgroundOverrides: { "pastel-dark": "#222222" } },
    "/terminal/colorScheme",
    { ...edited.terminal.colorScheme, backgroundOverrides: { "pastel-dark": "#222222" } },
  ],
  [
    "terminalTypography",
    { fontSize: "big", unknown: 1 },
    "/terminal/appearance",
    { ...edited.terminal.appearance, fontSize: 14 },
  ],
])("a patch of %s with %j changes that section alone", (section, values, path, expected) => {
  // The path starts with a slash, so "/terminal/behavior" splits into an empty part, "terminal"
  // and "behavior"; the first is skipped.
  const [, group, key] = path.split("/") as [string, "app" | "terminal", string];
  const patched = normalizeDesktopSettings(applyDesktopSettingsPatch(edited, { section, values }), "linux");
  expect(patched).toEqual({ ...edited, [group]: { ...edited[group], [key]: expected } });
});

// "appGeneral" can be reset but not patched. "toString" is a name that every plain object
// inherits, so a careless lookup would take it for a section. An array is refused as values
// although its `typeof` is "object".
test.each([
  [{ section: "appGeneral", values: {} }, "Unknown desktop settings section."],
  [{ section: "toString", values: {} }, "Unknown desktop settings section."],
  [null, "Unknown desktop settings section."],
  [{ section: "appBrowser", values: [] }, "Desktop settings values must be an object."],
])("refuses the patch %j", (patch, message) => {
  expect(() => applyDesktopSettingsPatch(edited, patch)).toThrow(message);
});

// The ids don't match the places in the settings one to one: "appGeneral" restores the appearance
// and the workbench, while `app.general`, with the server address, belongs to "appDevOnly".
test.each([
  ["appGeneral", ["app.appearance", "app.workbench"]],
  ["appDevOnly", ["app.general"]],
  ["appNotifications", ["app.notifications"]],
  ["appBrowser", ["app.browser"]],
  ["terminalTypography", ["terminal.appearance"]],
  ["terminalColors", ["terminal.colorScheme"]],
  ["terminalBehavior", ["terminal.behavior"]],
])("a reset of %s restores %j and nothing else", (sectionId, restored) => {
  const after = resetDesktopSettingsSection(edited, sectionId, "linux");
  const changed = (["app", "terminal"] as const).flatMap((group) =>
    Object.entries(after[group]).flatMap(([key, value]) => {
      // A section counts as restored when its JSON equals that of the defaults. This works because
      // no section of `edited` equals its default beforehand. `Object(...)` only loosens the type,
      // so that a string can be used as the key.
      const isDefault = JSON.stringify(value) === JSON.stringify(Object(defaults[group])[key]);
      return isDefault ? [`${group}.${key}`] : [];
    }),
  );
  expect(changed).toEqual(restored);
  // The pins lie outside both groups that the loop above goes through, so they need their own
  // check.
  expect(after.localPreviews).toEqual(edited.localPreviews);
});

test("resetting appearance and layout keeps the reply mode, and a section that can only be patched is refused", () => {
  const { workbench } = resetDesktopSettingsSection(edited, "appAppearanceAndLayout", "linux").app;
  expect(workbench).toEqual({ ...defaults.app.workbench, codex: { followUpMode: "steer" } });
  expect(() => resetDesktopSettingsSection(edited, "appAppearance")).toThrow(
    "Unknown desktop settings section: appAppearance",
  );
});

// The columns are the theme mode, the terminal's mode, whether the system is dark, and the
// expected theme and scheme. In the last row the terminal's own "light" wins over the dark theme,
// so the scheme is light although the app is dark.
test.each([
  ["system", "app", true, "dark", "vivir-default-dark"],
  ["system", "app", false, "light", "tango-light"],
  ["dark", "light", false, "dark", "tango-light"],
] as const)("picks colours: theme %s, terminal %s, dark system %s", (themeMode, mode, prefersDark, theme, schemeId) => {
  const settings = {
    app: { appearance: { themeMode } },
    terminal: {
      colorScheme: { mode, lightSchemeId: "tango-light", backgroundOverrides: { "tango-light": "#123456" } },
    },
  };
  const state: DesktopSettingsState = buildDesktopSettingsPayload({ settings, prefersDark });
  expect(state.effectiveThemeMode).toBe(theme);
  expect(state.effectiveColorScheme.id).toBe(schemeId);
  // The settings replace the background of tango-light, but the scheme in the state must still
  // have its own.
  expect(state.effectiveColorScheme.background).not.toBe("#123456");
  expect(state).not.toHaveProperty("security");
});

test("each state has its own copies of the colour schemes", () => {
  const build = () => buildDesktopSettingsPayload({ settings: null, prefersDark: true });
  const first = build();
  // Changes one state and then builds another: if states shared the scheme objects, these colours
  // would turn up in the next one.
  first.colorSchemes[0]!.ansi[0] = "#ffffff";
  first.effectiveColorScheme.background = "#ffffff";
  expect(build().effectiveColorScheme).toMatchObject({
    background: "#09090b",
    ansi: expect.arrayContaining(["#09090b"]),
  });
  expect(build().colorSchemes.map(({ ansi }) => ansi.length)).toEqual(Array(9).fill(16));
});
