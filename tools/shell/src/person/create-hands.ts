import { setTimeout as sleep } from "node:timers/promises";
import type * as Electron from "electron";
import { PageEndedError } from "../browser/chromium/connection.ts";
import { CLOCK_GAP_MS, createPageInput, type PageInput, pressTime } from "../browser/input/page-input.ts";

/** Real input for pages, through Electron's `webContents.debugger`. */
export function createHands(pageOf: (id: number) => Electron.WebContents) {
  const inputs = new WeakMap<Electron.WebContents, PageInput>();

  return {
    async click(
      id: number,
      at: { x: number; y: number },
      options?: { button?: "left" | "right"; count?: number },
    ): Promise<void> {
      const timestamp = pressTime();
      const page = pageOf(id);
      if (!page.isFocused()) await sleep(CLOCK_GAP_MS);
      page.focus();
      await inputOf(page).click(at, { timestamp, ...options });
    },
    type: (id: number, text: string): Promise<void> => inputOf(pageOf(id)).type(text),
    /** Keys as in "Control+Shift+V"; those that the page doesn't handle go to the menus' accelerators. */
    press: async (id: number, keys: string): Promise<void> => void (await inputOf(pageOf(id)).press(keys)),
    async drop(id: number, at: { x: number; y: number }, paths: string[]): Promise<void> {
      const page = pageOf(id);
      await inputOf(page).drop(at, paths);
      // Waits for the page: Chromium reports the drop before the page has handled it.
      await page.executeJavaScript("Promise.resolve()");
    },
  };

  function inputOf(page: Electron.WebContents): PageInput {
    const known = inputs.get(page);
    if (known) return known;
    const input = createPageInput({
      channel: {
        send(method, parameters) {
          // A page crash detaches the debugger.
          if (!page.debugger.isAttached()) page.debugger.attach();
          // Electron's menus get only keys that have a native code.
          const keyCode = parameters && "windowsVirtualKeyCode" in parameters && parameters.windowsVirtualKeyCode;
          const sent = keyCode ? { ...parameters, nativeVirtualKeyCode: keyCode } : parameters;
          return page.debugger.sendCommand(method, sent).catch((error: Error) => {
            throw /target closed/i.test(error.message) ? new PageEndedError() : error;
          });
        },
      },
      scale: () => page.zoomFactor,
      // Does nothing: what runs the client, Electron or this shell, itself asks the client and the page about each key.
      bridge: { run: async () => undefined },
      emit() {},
    });
    inputs.set(page, input);
    return input;
  }
}
