import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { DesktopSettings } from "./desktop-settings.ts";
import { createSettingsRuntime } from "./settings-runtime.ts";
import { applyDesktopSettingsPatch } from "./settings-state.ts";

let folder: string;
let path: string;

// The profile folder is only named here, not created, so a first save has to make it. The spy
// keeps warnings out of the output and lets a test inspect them.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "settings-runtime-"));
  path = join(folder, "profile", "desktop-settings.json");
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Writes `stored` first if there is any, a string as it stands and other values as JSON, then
 * loads it. Calling this again without `stored` opens a second runtime on the same file, like a
 * restart.
 */
function start(stored?: unknown) {
  if (stored !== undefined) {
    mkdirSync(join(folder, "profile"), { recursive: true });
    writeFileSync(path, typeof stored === "string" ? stored : JSON.stringify(stored));
  }
  const nativeTheme = { shouldUseDarkColors: true, themeSource: "system" as const };
  const onReload = vi.fn();
  const runtime = createSettingsRuntime({
    app: { getAppPath: () => folder, getPath: () => join(folder, "profile") },
    nativeTheme,
    runtimeProfile: "dev",
    resolveDefaultStartUrl: () => "http://localhost:5173/desktop",
    onReloadForServerBaseUrlChange: onReload,
    platform: "linux",
  });
  runtime.loadSettingsSync();
  return { runtime, nativeTheme, onReload };
}

const onDisk = (): DesktopSettings => JSON.parse(readFileSync(path, "utf8"));
/**
 * Gives a function instead of finished settings, so that the patch is applied to the settings
 * current at its turn and not to those at the time of the call.
 */
const patch = (section: string, values: object) => (current: DesktopSettings) =>
  applyDesktopSettingsPatch(current, { section, values });
const pin = {
  alias: "a",
  computeProvider: "e2b",
  executionInstanceId: "i",
  projectFingerprint: "p",
  wakeOnRequest: false,
  ports: [3000],
} as const;

test("concurrent writes all reach the file, and a refused one doesn't stop the next", async () => {
  const { runtime, nativeTheme } = start();
  // All six calls start before any has finished. If each worked from the settings at its start,
  // the last write would undo the earlier ones.
  const outcomes = await Promise.allSettled([
    runtime.saveDesktopSettings(patch("appAppearance", { themeMode: "dark" })),
    runtime.saveDesktopLocalPreviewPins([{ ...pin, ports: [...pin.ports] }]),
    runtime.saveDesktopSettings({ app: { general: { serverBaseUrl: "https://elsewhere.example" } } }),
    runtime.resetDesktopSettings("nothing"),
    runtime.saveDesktopSettings(patch("terminalTypography", { fontSize: 20 })),
    runtime.resetDesktopSettings("appBrowser"),
  ]);
  expect(outcomes.map((outcome) => (outcome.status === "rejected" ? outcome.reason.message : "saved"))).toEqual([
    "saved",
    "saved",
    "Desktop dev builds only load loopback desktop URLs.",
    "Unknown desktop settings section: nothing",
    "saved",
    "saved",
  ]);
  // The first, second and fifth calls changed different parts, and all three are present after the
  // last reset.
  expect(onDisk()).toMatchObject({
    localPreviews: [pin],
    app: { appearance: { themeMode: "dark" } },
    terminal: { appearance: { fontSize: 20 } },
  });
  expect(nativeTheme.themeSource).toBe("dark");
  // A fresh runtime reads back exactly what was written, so saved settings are already in
  // normalised form.
  expect(start().runtime.buildDesktopSettingsState().settings).toEqual(onDisk());
});

test("an invalid record or a refused address is dropped, and the rest of the file is kept", async () => {
  const { runtime } = start({
    localPreviews: [pin],
    localhostOwnerByUserId: {
      user: { label: "Web", context: { ...pin, primaryAlias: "a", primaryInstanceId: "i", portForwarding: 1 } },
    },
    app: {
      general: { serverBaseUrl: "https://elsewhere.example/desktop?token=1" },
      notifications: { playSound: false },
    },
  });
  // The numeric `portForwarding` makes the owner invalid. That costs only the owner: the pin
  // beside it and the sound setting survive.
  expect(runtime.getDesktopLocalPreviewPins()).toEqual([pin]);
  expect(runtime.getDesktopLocalhostOwners()).toEqual({});
  expect(runtime.buildDesktopSettingsState().settings.app.notifications.playSound).toBe(false);
  expect(runtime.resolveStartUrl()).toBe("http://localhost:5173/desktop");
  // The logged address has lost its path and query, which keeps the token out of the log.
  expect(console.warn).toHaveBeenCalledWith("[desktop-settings]", "blocked configured server base url", {
    url: "https://elsewhere.example/",
    error: "Desktop dev builds only load loopback desktop URLs.",
  });
});

test("pages can't change pins, and callers can't change what the runtime holds", async () => {
  const { runtime } = start({ localPreviews: [pin] });
  // Changes the returned array; the runtime's own pins must not share it.
  runtime.getDesktopLocalPreviewPins()[0]!.ports.push(1);
  // Tries both ways around the pins: altering the settings passed in, and returning a document
  // without them. Neither may take effect, in memory or on disk.
  await runtime.saveDesktopSettings((current: DesktopSettings) => {
    current.localPreviews[0]!.ports.length = 0;
    return { ...current, localPreviews: [] };
  });
  expect(runtime.getDesktopLocalPreviewPins()).toEqual([pin]);
  expect(onDisk().localPreviews).toEqual([pin]);
});

test("only a new server address reloads the main window", async () => {
  const { runtime, onReload } = start();
  const save = (serverBaseUrl: string) => runtime.saveDesktopSettings({ app: { general: { serverBaseUrl } } });
  // The address is empty from the start, so this save is no change.
  await save("");
  expect(onReload).toHaveBeenCalledTimes(0);
  await save("localhost:4000/ignored");
  await save("http://localhost:4000");
  expect(onReload).toHaveBeenCalledTimes(1);
  expect(runtime.resolveStartUrl()).toBe("http://localhost:4000/desktop");
  // This section restores `app.general`, which holds the address, so going back to the empty one
  // counts as a change again.
  await runtime.resetDesktopSettings("appDevOnly");
  expect(onReload).toHaveBeenCalledTimes(2);
});

test("a write that fails changes nothing, and the next one works", async () => {
  const { runtime, nativeTheme } = start();
  // A plain file now stands where the profile folder belongs, so the folder can't be created and
  // the save fails.
  writeFileSync(join(folder, "profile"), "in the way");
  await expect(runtime.saveDesktopSettings(patch("appAppearance", { themeMode: "dark" }))).rejects.toThrow();
  // Memory and theme may change only after the write has succeeded; otherwise they would show a
  // setting that a restart loses.
  expect(runtime.buildDesktopSettingsState().settings.app.appearance.themeMode).toBe("system");
  expect(nativeTheme.themeSource).toBe("system");
  rmSync(join(folder, "profile"));
  await runtime.saveDesktopSettings(patch("appNotifications", { playSound: false }));
  // The theme is still "system" on disk, so the failed change wasn't carried along by the later
  // save.
  expect(onDisk().app).toMatchObject({ appearance: { themeMode: "system" }, notifications: { playSound: false } });
});
