/*
 * Runs the settings editor against a fake main process under fake timers. Each bridge call joins a
 * list of requests and stays pending until the test answers or refuses it, so a test can place
 * edits, resets and outside changes exactly between a request and its answer. The fake's stored
 * settings and the state that the editor shows are separate, and the tests check one or both.
 * Timers fire only when a test advances the clock, which is how the save delay of 180 ms is
 * stepped through.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { DesktopSettings } from "../settings/desktop-settings.ts";
import { type DesktopSettingsChanges, mergeSettingsChanges } from "../settings/merge-settings-changes.ts";
import {
  buildDesktopSettingsPayload,
  type DesktopSettingsState,
  resetDesktopSettingsSection,
} from "../settings/settings-state.ts";
import { createSettingsEditor } from "./settings-editor.ts";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const FONT_SIZE = "/terminal/appearance/fontSize";
const LINE_HEIGHT = "/terminal/appearance/lineHeight";
const BACKGROUNDS = "/terminal/colorScheme/backgroundOverrides";
const SOUND = "/app/notifications/playSound";
const stateOf = (settings: unknown): DesktopSettingsState =>
  buildDesktopSettingsPayload({ settings, prefersDark: true });

/** Opens an editor. Its main process answers each request only when the test says so. */
function open() {
  // The fake main process's copy. The editor learns of it only through answers and `receive`, so
  // the two can drift apart.
  let stored: DesktopSettings = stateOf(null).settings;
  const requests: { changes?: DesktopSettingsChanges; answer: () => void; refuse: (error: Error) => void }[] = [];
  const ask = (change: () => DesktopSettings, changes?: DesktopSettingsChanges) =>
    new Promise<DesktopSettingsState>((resolve, refuse) => {
      const answer = () => {
        // The change is worked out when the request is answered, not when it is made, so two
        // pending requests build on each other. `stateOf` also normalizes the result, which turns
        // a font size of 100 into 72.
        stored = stateOf(change()).settings;
        resolve(stateOf(stored));
      };
      requests.push({ changes, answer, refuse });
    });
  const setStatus = vi.fn();
  const editor = createSettingsEditor({
    bridge: {
      save: (changes) => ask(() => mergeSettingsChanges(stored, changes), changes),
      resetSection: (section) => ask(() => resetDesktopSettingsSection(stored, section)),
    },
    onChange: () => {},
    setStatus,
  });
  editor.receive(stateOf(null));
  const shownFont = () => editor.getState()!.settings.terminal.appearance;
  // Stores a change without telling the editor, whose last received state is then out of date.
  const changeElsewhere = (changes: DesktopSettingsChanges) => {
    stored = mergeSettingsChanges(stored, changes);
  };
  return { changeElsewhere, editor, requests, setStatus, shownFont, stored: () => stored };
}

/**
 * Lets waiting promise callbacks run without reaching the save timer.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);
/**
 * Must not be shorter than the editor's save delay, or the timer would not fire.
 */
const pause = () => vi.advanceTimersByTimeAsync(180);

test("a burst of edits becomes one save, which brings the value into range", async () => {
  const { editor, requests, setStatus, shownFont } = open();
  for (const size of [1, 10, 100]) {
    editor.edit({ [FONT_SIZE]: size });
    // Each edit restarts the delay of 180 ms, so 510 ms pass in steps of 170 without a save.
    await vi.advanceTimersByTimeAsync(170);
  }
  expect(requests).toHaveLength(0);
  await pause();
  expect(requests.map(({ changes }) => changes)).toEqual([{ terminal: { appearance: { fontSize: 100 } } }]);
  requests[0]!.answer();
  await settle();
  expect(shownFont().fontSize).toBe(72);
  expect(setStatus).toHaveBeenLastCalledWith("Saved.", "success");
});

test("an unsaved edit survives settings from elsewhere, and is saved after the save in progress", async () => {
  const { editor, requests, shownFont, stored } = open();
  editor.edit({ [FONT_SIZE]: 20 });
  await pause();
  // The save of 20 is still unanswered. Its answer must not clear the newer 21, which is a
  // different edit of the same setting.
  editor.edit({ [FONT_SIZE]: 21, [LINE_HEIGHT]: 2 });
  editor.receive(stateOf({ app: { appearance: { themeMode: "dark" } } }));
  expect(shownFont()).toMatchObject({ fontSize: 21, lineHeight: 2 });

  await pause();
  expect(requests).toHaveLength(1);
  requests[0]!.answer();
  await settle();
  expect(shownFont()).toMatchObject({ fontSize: 21, lineHeight: 2 });
  requests[1]!.answer();
  await settle();
  expect(stored().terminal.appearance).toMatchObject({ fontSize: 21, lineHeight: 2 });
});

test("saving keeps what others have saved in the meantime, even in the record that is edited", async () => {
  const { changeElsewhere, editor, requests, stored } = open();
  const backgrounds = (overrides: object) => ({ terminal: { colorScheme: { backgroundOverrides: overrides } } });
  changeElsewhere(backgrounds({ "tango-dark": "#111111" }));
  editor.receive(stateOf(stored()));
  // The editor isn't told of this change, so if it sent its whole settings, the sound and the
  // light background would be overwritten.
  changeElsewhere({ app: { notifications: { playSound: false } }, ...backgrounds({ "tango-light": "#eeeeee" }) });

  editor.edit({ [`${BACKGROUNDS}/pastel-dark`]: "#222222", [`${BACKGROUNDS}/tango-dark`]: undefined });
  await pause();
  // The server address is sent without waiting for the pending save, so both requests are in the
  // list when the loop starts.
  void editor.saveServerBaseUrl("http://localhost:5173");
  for (const { answer } of requests) answer();
  expect(stored().app).toMatchObject({
    general: { serverBaseUrl: "http://localhost:5173" },
    notifications: { playSound: false },
  });
  expect(stored().terminal.colorScheme.backgroundOverrides).toEqual({
    "pastel-dark": "#222222",
    "tango-light": "#eeeeee",
  });
});

test("a reset discards only its section's unsaved edits, and a save made meanwhile doesn't undo it", async () => {
  const { editor, requests, setStatus, shownFont, stored } = open();
  const { fontSize, lineHeight } = shownFont();
  editor.edit({ [FONT_SIZE]: 20 });
  await pause();
  requests[0]!.answer();
  await settle();

  editor.edit({ [LINE_HEIGHT]: 2, [SOUND]: false });
  void editor.resetSection("terminalTypography", ["/terminal/appearance"], "Terminal typography defaults restored.");
  // The delay runs out while the reset is unanswered. The save has to wait, or it would carry the
  // line height of 2 that the reset discards.
  await pause();
  expect(requests).toHaveLength(2);
  requests[1]!.answer();
  await settle();
  expect(setStatus).toHaveBeenLastCalledWith("Terminal typography defaults restored.", "success");
  expect(shownFont()).toMatchObject({ fontSize, lineHeight });

  // The save that waited now holds only the sound.
  requests[2]!.answer();
  await settle();
  expect(stored().terminal.appearance).toMatchObject({ fontSize, lineHeight });
  expect(stored().app.notifications.playSound).toBe(false);
});

test("closing saves pending edits at once; edits whose save fails are kept and sent again", async () => {
  const { editor, requests, setStatus, shownFont } = open();
  editor.edit({ [FONT_SIZE]: 20 });
  const first = editor.flush();
  // `flush` skips the delay, but the request still goes out from a promise callback, so it isn't
  // in the list right away.
  await settle();
  requests[0]!.refuse(new Error("Error invoking remote method 'desktop-settings:save': Error: disk full"));
  expect(await first).toBe(false);
  expect(setStatus).toHaveBeenLastCalledWith("disk full", "error");
  expect(shownFont().fontSize).toBe(20);

  const second = editor.flush();
  await settle();
  requests[1]!.answer();
  expect(await second).toBe(true);
  // With nothing left unsaved, `flush` succeeds without sending a third request.
  expect(await editor.flush()).toBe(true);
  expect(requests).toHaveLength(2);
});
