/*
 * Offers the command interface of a debugger on top of an open channel, so attaching does nothing.
 * `sendCommand` passes a command straight to Chromium, except for mouse and key events, which go
 * through the page's `input` instead. Keys that come back from there as left over are handed to
 * `onKeysLeft`.
 */
import type { PageChannel } from "../chromium/page-channel.ts";
import type { Method, Parameters } from "../chromium/protocol.ts";
import { isModifierKey, nameKeys } from "../input/keys.ts";
import type { PageInput } from "../input/page-input.ts";

interface PageDebuggerDeps {
  channel: PageChannel;
  input: PageInput;
  zoomFactor(): number;
  /** Called with keys that neither the client nor the page has handled, such as "Control+P". */
  onKeysLeft(keys: string): void;
}

/** Electron's `webContents.debugger`. Keys and clicks that are sent through it are handled like a person's own. */
export function createPageDebugger({ channel, input, zoomFactor, onKeysLeft }: PageDebuggerDeps) {
  return {
    isAttached: () => true,
    attach() {},
    async sendCommand(method: Method, parameters: object = {}): Promise<unknown> {
      if (method === "Input.dispatchMouseEvent") return click(parameters as Parameters<typeof method>);
      if (method === "Input.dispatchKeyEvent") return press(parameters as Parameters<typeof method>);
      return channel.send(method, parameters as never);
    },
  };

  async function click({ x, y, ...event }: Parameters<"Input.dispatchMouseEvent">): Promise<void> {
    const zoom = zoomFactor();
    // Divides by the zoom factor to get the page's own pixels: at a zoom of 2, x = 200 becomes
    // 100.
    await input.mouse({ ...event, x: x / zoom, y: y / zoom });
  }

  async function press(event: Parameters<"Input.dispatchKeyEvent">): Promise<void> {
    const { autoRepeat = false, code = "", key = "", modifiers = 0, text, type, windowsVirtualKeyCode = 0 } = event;
    // The modifiers are bits: 10 is 2 + 8, so control and shift are held.
    const pressed = {
      ...{ key, code, keyCode: windowsVirtualKeyCode, ...(text && { text }) },
      ...{ alt: !!(modifiers & 1), control: !!(modifiers & 2), meta: !!(modifiers & 4), shift: !!(modifiers & 8) },
    };
    // Any type other than "keyUp" counts as a key going down.
    const isLeft = await input.key(type === "keyUp" ? "keyUp" : "keyDown", pressed, autoRepeat);
    // A modifier on its own is no shortcut, so it is never passed on.
    if (isLeft && !isModifierKey(key)) onKeysLeft(nameKeys(pressed));
  }
}
