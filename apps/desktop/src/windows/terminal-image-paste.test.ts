/*
 * Checks when a key chord pastes a clipboard image into the terminal, using a fake window and page
 * instead of a browser. The helper installs the shortcut, loads an address, reports terminal focus
 * and hands back the controls. A key press is played as two events, the modifier and then the
 * whole chord, because the shortcut looks at the clipboard ahead of the deciding key. The first
 * test varies platform and chord, the second varies focus and address.
 */
import { expect, test } from "vitest";
import { installTerminalImagePasteShortcut } from "./terminal-image-paste.ts";
import { cancellable } from "./testing/fake-page.ts";
import { createFakeWindowSystem, type FakeWindow } from "./testing/fake-windows.ts";

const PAGE = "http://localhost:4000/desktop";
/**
 * `setImmediate` fires after pending promise callbacks, so the clipboard's answer has been stored
 * by then.
 */
const nextTurn = () => new Promise((resolve) => setImmediate(resolve));

async function openTerminal({ holdsImage = true, platform = "linux" as NodeJS.Platform, url = PAGE } = {}) {
  const { BrowserWindow, windows } = createFakeWindowSystem();
  // An object rather than a plain flag, so a test can empty the clipboard after the shortcut is
  // installed.
  const clipboard = { holdsImage };
  installTerminalImagePasteShortcut({
    clipboard: { has: async () => clipboard.holdsImage },
    platform,
    runtimeProfile: "dev",
    window: new BrowserWindow(),
  });
  const window = windows[0] as FakeWindow;
  const { page } = window;
  await page.loadURL(url);
  const focus = (value: unknown, senderFrame: unknown = page.mainFrame) => {
    page.ipc.emit("desktop-shell:terminal-image-paste-focus", { senderFrame }, value);
    return nextTurn();
  };
  await focus(true);
  return {
    clipboard,
    focus,
    page,
    window,
    /** Presses a chord and returns whether it pasted. The page must not get the key then. */
    async press(chord: string, fields: object = {}) {
      const held = chord.split("+");
      // The last part is the key: "Control+Shift+V" gives "V" with the control and shift flags
      // set.
      const key = held.at(-1)!;
      const flags = {
        alt: held.includes("Alt"),
        control: held.includes("Control"),
        meta: held.includes("Meta"),
        shift: held.includes("Shift"),
      };
      // This event makes the shortcut refresh its knowledge of the clipboard. The name "Control"
      // serves Alt chords too, since the modifier is judged by the flags.
      page.emit("before-input-event", cancellable({}), {
        type: "keyDown",
        key: "Control",
        isAutoRepeat: false,
        ...flags,
      });
      await nextTurn();
      const pastes = page.pastes;
      const event = cancellable({});
      page.emit("before-input-event", event, { type: "keyDown", key, isAutoRepeat: false, ...flags, ...fields });
      // Swallowing the key and pasting must go together: either one alone would lose the input or
      // handle it twice.
      expect(event.defaultPrevented).toBe(page.pastes > pastes);
      return event.defaultPrevented;
    },
  };
}

test.each([
  ["linux", "Control+v", true],
  ["darwin", "Control+V", true],
  ["darwin", "Meta+v", false],
  ["linux", "Control+Alt+v", false],
  ["linux", "Control+Shift+V", false],
  ["linux", "Control+c", false],
  ["linux", "v", false],
  ["win32", "Alt+v", true],
  ["win32", "Control+v", false],
] as const)("on %s, %s pastes an image: %s", async (platform, chord, expected) => {
  const terminal = await openTerminal({ platform });
  expect(await terminal.press(chord)).toBe(expected);
  expect(await terminal.press(chord, { isAutoRepeat: true })).toBe(false);
  expect(await terminal.press(chord, { type: "keyUp" })).toBe(false);
  // The modifier event of the next press discovers the change, so the stale image is not pasted.
  terminal.clipboard.holdsImage = false;
  expect(await terminal.press(chord)).toBe(false);
});

test("the page gets the paste keys while no terminal of the web application has the focus", async () => {
  const terminal = await openTerminal();
  const { focus, page, press, window } = terminal;
  window.blur();
  expect(await press("Control+v")).toBe(false);
  // A frame with a parent cannot claim the focus, so the loss caused by `blur` stands.
  await focus(true, { url: PAGE, parent: page.mainFrame });
  expect(await press("Control+v")).toBe(false);
  // Anything but `true` counts as not focused.
  await focus("yes");
  expect(await press("Control+v")).toBe(false);
  await focus(true);
  expect(await press("Control+v")).toBe(true);
  // Even a navigation within a subframe takes the focus away, until the page reports it again.
  page.emit("did-start-navigation", { url: PAGE, isMainFrame: false, isSameDocument: true });
  expect(await press("Control+v")).toBe(false);

  // The helper reports focus here as well, but the report is ignored because of the frame's
  // address.
  const elsewhere = await openTerminal({ url: "https://login.example/" });
  expect(await elsewhere.press("Control+v")).toBe(false);
});
