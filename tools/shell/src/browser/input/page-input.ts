import type { PlatformEvent } from "../../../../../apps/desktop/src/platform/events.ts";
import type { KeyInput } from "../../../../../apps/desktop/src/platform/web-contents.ts";
import type { WorldStore } from "../bridge/isolated-world.ts";
import type { PageBridge } from "../bridge/page-bridge.ts";
import { PageEndedError } from "../chromium/connection.ts";
import type { PageChannel } from "../chromium/page-channel.ts";
import type { Parameters } from "../chromium/protocol.ts";
import { createEvent } from "../create-event.ts";
import { isModifierKey, type KeyPress, keyOf, parseKeys } from "./keys.ts";

type MouseEvent = Parameters<"Input.dispatchMouseEvent">;

interface PageInputDeps {
  channel: Pick<PageChannel, "send">;
  bridge: Pick<PageBridge, "run">;
  /** How many pixels Chromium's mouse events count for each pixel of the page. */
  scale(): number;
  emit(event: "before-input-event", details: PlatformEvent, input: KeyInput): void;
}

export interface PageInput {
  click(at: Point, options?: { button?: "left" | "right"; count?: number; timestamp?: number }): Promise<void>;
  type(text: string): Promise<void>;
  /** True when neither the client nor the page took the key. */
  press(keys: string): Promise<boolean>;
  drop(at: Point, paths: string[]): Promise<void>;
  /** Sends one mouse event, in the page's pixels. */
  mouse(event: MouseEvent): Promise<void>;
  /** Sends one event of a real keyboard. True when neither the client nor the page took the key, so a menu may. */
  key(type: "keyDown" | "keyUp", key: KeyPress, isRepeated: boolean): Promise<boolean>;
}

interface Point {
  x: number;
  y: number;
}

const MODIFIER_KEYS = [
  { name: "control", key: "Control", code: "ControlLeft", keyCode: 17 },
  { name: "alt", key: "Alt", code: "AltLeft", keyCode: 18 },
  { name: "shift", key: "Shift", code: "ShiftLeft", keyCode: 16 },
  { name: "meta", key: "Meta", code: "MetaLeft", keyCode: 91 },
] as const;

/** Chromium's own shortcuts for editing. */
const EDITING_KEYS = "acvxyz";
const SHIFTED_EDITING_KEYS = "vz";

/** Chromium sets the clock for its events when it starts. On a busy computer, that clock may run this far ahead. */
export const CLOCK_GAP_MS = 50;

/** The time of a click, taken before its window gets the focus: pages can tell which came first. */
export function pressTime(): number {
  return Date.now() / 1000;
}

/** Uses one page as a person does, with mouse and keyboard. */
export function createPageInput({ channel, bridge, scale, emit }: PageInputDeps): PageInput {
  return {
    click: async ({ x, y }, { button = "left", count = 1, timestamp = pressTime() } = {}) => {
      await mouse({ type: "mouseMoved", x, y });
      for (let clickCount = 1; clickCount <= count; clickCount++) {
        await mouse({ type: "mousePressed", x, y, button, clickCount, timestamp });
        await mouse({ type: "mouseReleased", x, y, button, clickCount }).catch((error: unknown) => {
          // Ignores that the page has closed: the click may have been for a button that closes it.
          if (!(error instanceof PageEndedError)) throw error;
        });
      }
    },
    mouse,
    key: async (type, key, isRepeated) => {
      if (!ask(type, key, isRepeated)) return false;
      if (type === "keyDown") return !(await pressDown(key, isRepeated));
      await channel.send("Input.dispatchKeyEvent", { type, ...describe(key) });
      return false;
    },
    type: async (text) => {
      for (const character of text) await press(keyOf(character));
    },
    press: (keys) => press(parseKeys(keys)),
    drop: async ({ x, y }, files) => {
      const data = { items: [], files, dragOperationsMask: 1 };
      for (const type of ["dragEnter", "dragOver", "drop"] as const) {
        await channel.send("Input.dispatchDragEvent", { type, x, y, data });
      }
      // Chromium doesn't wait for the page's drop listeners. A promise in the page settles only after them.
      await bridge.run(() => Promise.resolve());
    },
  };

  async function mouse({ x, y, ...event }: MouseEvent): Promise<void> {
    const factor = scale();
    await channel.send("Input.dispatchMouseEvent", { ...event, x: x * factor, y: y * factor });
  }

  /** Presses the modifiers before the key, as people do: a client may listen for that. */
  async function press(key: KeyPress): Promise<boolean> {
    const held = MODIFIER_KEYS.filter(({ name }) => key[name]).map((modifier) => ({ ...key, ...modifier }));
    for (const modifier of held) await move("keyDown", modifier);
    const isLeft = await pressAlone(key);
    for (const modifier of held) await move("keyUp", modifier);
    return isLeft;
  }

  async function move(type: "keyDown" | "keyUp", modifier: KeyPress): Promise<void> {
    if (!ask(type, modifier)) return;
    const sent = type === "keyDown" ? "rawKeyDown" : type;
    await channel.send("Input.dispatchKeyEvent", { type: sent, ...describe(modifier) });
  }

  async function pressAlone(key: KeyPress): Promise<boolean> {
    if (!ask("keyDown", key)) return false;
    const taken = await pressDown(key);
    if (ask("keyUp", key)) await channel.send("Input.dispatchKeyEvent", { type: "keyUp", ...describe(key) });
    return !taken;
  }

  async function pressDown(key: KeyPress, isRepeated = false): Promise<boolean> {
    // Shortcuts type nothing.
    const text = key.control || key.alt || key.meta ? undefined : key.text;
    await channel.send("Input.dispatchKeyEvent", {
      type: text ? "keyDown" : "rawKeyDown",
      ...describe(key),
      ...(text ? { text } : {}),
      commands: key.commands,
      autoRepeat: isRepeated,
    });
    // A modifier alone counts as taken: no menu uses it, and `wasKeyTaken` could already clear the next key's event.
    if (isModifierKey(key.key) || (await bridge.run(wasKeyTaken))) return true;
    const editingKeys = key.shift ? SHIFTED_EDITING_KEYS : EDITING_KEYS;
    const isEditing = key.control && !key.alt && editingKeys.includes(key.key.toLowerCase());
    return isEditing || text !== undefined;
  }

  function ask(type: "keyDown" | "keyUp", press: KeyPress, isAutoRepeat = false): boolean {
    const { key, code, shift, control, alt, meta } = press;
    const event = createEvent();
    emit("before-input-event", event, { type, key, code, isAutoRepeat, shift, control, alt, meta });
    return !event.defaultPrevented;
  }
}

function describe({ key, code, keyCode, alt, control, meta, shift }: KeyPress) {
  const modifiers = Number(alt) + Number(control) * 2 + Number(meta) * 4 + Number(shift) * 8;
  return { key, code, windowsVirtualKeyCode: keyCode, modifiers };
}

/** Runs in the page's isolated world, which keeps the last key event. */
function wasKeyTaken(store: WorldStore): boolean {
  const key = store.lastKey;
  store.lastKey = undefined;
  return key?.defaultPrevented ?? false;
}
