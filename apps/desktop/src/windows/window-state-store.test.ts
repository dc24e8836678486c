/*
 * Runs the window state store against a real temporary folder, with fake windows and fake timers.
 * Each test opens a managed window or loads a prepared file, then looks at the folder, the file's
 * text and the warnings. The file's exact text is part of what is checked, so a change of format
 * shows up here.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createFakeWindowSystem, type FakeWindow } from "./testing/fake-windows.ts";
import { createMainWindowStateStore, resolveMainWindowStatePath } from "./window-state-store.ts";

let folder: string;
let statePath: string;
const display = { x: 0, y: 0, width: 1920, height: 1080 };
/**
 * One display is enough: every window matches it, and its bounds are what the file records.
 */
const screen = {
  getAllDisplays: () => [{ id: 1, bounds: display, workArea: display }],
  getDisplayMatching: () => ({ id: 1, bounds: display, workArea: display }),
};

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  folder = mkdtempSync(join(tmpdir(), "window-state-"));
  // The data folder doesn't exist yet, so the first write has to create it.
  statePath = resolveMainWindowStatePath(join(folder, "data"));
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Goes through the same steps as a start of the client: load the state, create a window, then hand
 * both to the store. Calling it twice in a test acts as a restart, because only the file carries
 * over.
 */
function openManagedWindow() {
  const store = createMainWindowStateStore({ screen, statePath });
  const { BrowserWindow, windows } = createFakeWindowSystem();
  const initialState = store.load();
  store.manage(new BrowserWindow(), initialState);
  return { initialState, store, window: windows[0] as FakeWindow };
}

test("the next window opens as the last one was left", () => {
  const { initialState, window } = openManagedWindow();
  expect(initialState).toEqual({ bounds: { width: 1600, height: 980 }, isMaximized: false, isFullScreen: false });
  // A missing file must stay silent, unlike a damaged one.
  expect(console.warn).not.toHaveBeenCalled();

  window.maximize();
  window.setFullScreen(true);
  // Differs from the default size, so the file can only match if the store saves the normal bounds
  // of a maximised, full-screen window.
  window.normalBounds = { x: 100, y: 50, width: 1200, height: 800 };
  // The client refuses the close request, so that the page can save its work first.
  window.on("close", (event) => event.preventDefault());
  // The close is refused, yet the state must be on disk right after it, with no timer advanced.
  window.close();
  expect(readFileSync(statePath, "utf8")).toBe(`{
  "version": 1,
  "bounds": {
    "x": 100,
    "y": 50,
    "width": 1200,
    "height": 800
  },
  "isMaximized": true,
  "isFullScreen": true,
  "displayBounds": {
    "x": 0,
    "y": 0,
    "width": 1920,
    "height": 1080
  }
}
`);
  // The mask drops the file type bits and leaves the permissions: read and write for the owner
  // alone.
  expect(statSync(statePath).mode & 0o777).toBe(0o600);

  const next = openManagedWindow();
  expect(next.initialState.bounds).toEqual({ x: 100, y: 50, width: 1200, height: 800 });
  // Both states are restored, maximising first.
  expect(next.window.calls).toEqual(["maximize", "enter-full-screen"]);
});

test("a burst of changes is written once, when it is over", () => {
  const { window } = openManagedWindow();
  for (let move = 0; move < 20; move += 1) {
    window.emit("move");
    // Each move comes 99 ms after the one before, just short of the 100 ms delay, so it restarts
    // the wait. After 20 moves, 1980 ms have passed without a write.
    vi.advanceTimersByTime(99);
  }
  expect(readdirSync(folder)).toEqual([]);
  // Completes 100 ms since the last move, which triggers the write.
  vi.advanceTimersByTime(1);
  expect(readdirSync(join(folder, "data"))).toEqual(["desktop-window-state.json"]);

  // This move leaves a write pending; destroying the window must clear its timer.
  window.emit("move");
  window.destroy();
  expect(vi.getTimerCount()).toBe(0);
});

/**
 * Each case below breaks one thing in this state, so a rejection can have only that cause.
 */
const valid = { version: 1, bounds: display, isMaximized: false, isFullScreen: false, displayBounds: null };

test.each([
  ["not JSON", "oops", "failed to read main window state"],
  ["another version", JSON.stringify({ ...valid, version: "1" }), "ignored invalid main window state"],
  ["no display", JSON.stringify({ ...valid, displayBounds: undefined }), "ignored invalid main window state"],
  ["half a pixel", JSON.stringify({ ...valid, bounds: { ...display, x: 10.5 } }), "ignored invalid main window state"],
  ["no width", JSON.stringify({ ...valid, bounds: { ...display, width: 0 } }), "ignored invalid main window state"],
])("a damaged file is left alone and the default bounds are used: %s", (_name, text, warning) => {
  mkdirSync(join(folder, "data"));
  writeFileSync(statePath, text);
  const store = createMainWindowStateStore({ screen, statePath });
  expect(store.load().bounds).toEqual({ width: 1600, height: 980 });
  // Takes the second argument of each warning, as the first is the log tag. Exactly one warning is
  // expected per file.
  expect(vi.mocked(console.warn).mock.calls.map(([, event]) => event)).toEqual([warning]);
  expect(readFileSync(statePath, "utf8")).toBe(text);
});

test("a state file that can't be replaced causes a warning and leaves no temporary file behind", () => {
  // A folder that isn't empty takes the file's place, so reading fails with something other than a
  // missing file, and replacing it fails too.
  mkdirSync(join(statePath, "in-the-way"), { recursive: true });
  const { window } = openManagedWindow();
  window.close();
  expect(vi.mocked(console.warn).mock.calls.map(([, event]) => event)).toEqual([
    "failed to read main window state",
    "failed to write main window state",
  ]);
  // The one entry is the folder in the way.
  expect(readdirSync(join(folder, "data"))).toEqual(["desktop-window-state.json"]);
});
