import type { ContextMenuParams } from "../../../../../apps/desktop/src/platform/web-contents.ts";
import type { describeContextMenu } from "../page-functions/describe-context-menu.ts";
import type { linkWorlds } from "./link-worlds.ts";
import type { ByteText, decodeValue, encodeValue } from "./wire-values.ts";

/** What a page tells the main process. */
export type PageMessage =
  | { kind: "invoke"; id: number; channel: string; args: unknown }
  | { kind: "send"; channel: string; args: unknown }
  /** Arguments of a synchronous request that are too long for a question. */
  | { kind: "arguments"; id: number; args: unknown }
  | { kind: "preload-failed"; error: string }
  | { kind: "open-window"; url: string }
  | { kind: "context-menu"; params: Omit<ContextMenuParams, "frame"> };

/** What the main process tells a page. */
export type MainMessage =
  { kind: "settled"; id: number; value?: unknown; error?: string } | { kind: "event"; channel: string; args: unknown };

/** A synchronous request, as the text of a question that blocks the page. */
export type SyncRequest = { channel: string; args?: unknown; argumentsId?: number };

export interface IsolatedWorldConfig {
  /** Name of the hello event between the page's worlds. */
  hello: string;
  /** Name of the function by which the page reaches the main process. */
  line: string;
  /** Name of the function by which the main process reaches this world. */
  receiver: string;
  /** Begins every question that only this world may ask. */
  question: string;
  argv: string[];
  platform: string;
}

export interface DroppedFile {
  path: string;
  name: string;
  /** Null for a folder. */
  size: number | null;
}

interface Tools {
  linkWorlds: typeof linkWorlds;
  encodeValue: typeof encodeValue;
  decodeValue: typeof decodeValue;
  describeContextMenu: typeof describeContextMenu;
}

export type PreloadScript = (
  require: (name: string) => unknown,
  module: { exports: object },
  exports: object,
  process: object,
) => void;

/**
 * The world of the page's bridge script: it alone has a line to the main process.
 *
 * Runs inside pages by its source text: it uses nothing from outside itself but globals.
 */
export function startIsolatedWorld(config: IsolatedWorldConfig, tools: Tools): void {
  const { linkWorlds, encodeValue, decodeValue, describeContextMenu } = tools;
  // Chromium cuts the text of a question.
  const LONGEST_QUESTION = 10_000;
  const world = globalThis as unknown as Record<string, unknown>;
  const line = world[config.line] as (text: string) => void;
  delete world[config.line];
  const bytes: ByteText = {
    toText: (value) => (value as unknown as { toBase64(): string }).toBase64(),
    fromText: (text) =>
      (Uint8Array as unknown as { fromBase64(text: string): Uint8Array<ArrayBuffer> }).fromBase64(text),
  };
  const tell = (message: PageMessage) => line(JSON.stringify(message));
  const waiting = new Map<number, (message: MainMessage & { kind: "settled" }) => void>();
  const listeners = new Map<string, ((...args: unknown[]) => void)[]>();
  let lastId = 0;

  const page = linkWorlds("bridge", config.hello);
  page.entry((message) => tell(message as PageMessage));

  const ipcRenderer = {
    invoke: (channel: string, ...args: unknown[]) =>
      new Promise((resolve, reject) => {
        const id = ++lastId;
        tell({ kind: "invoke", id, channel, args: encodeValue(args, bytes) });
        waiting.set(id, ({ value, error }) => {
          if (error === undefined) resolve(decodeValue(value, bytes));
          else reject(new Error(`Error invoking remote method '${channel}': ${error}`));
        });
      }),
    send: (channel: string, ...args: unknown[]) => tell({ kind: "send", channel, args: encodeValue(args, bytes) }),
    sendSync: (channel: string, ...args: unknown[]) => {
      const encoded = encodeValue(args, bytes);
      let question = JSON.stringify({ channel, args: encoded } satisfies SyncRequest);
      if (question.length > LONGEST_QUESTION) {
        const id = ++lastId;
        tell({ kind: "arguments", id, args: encoded });
        question = JSON.stringify({ channel, argumentsId: id } satisfies SyncRequest);
      }
      // No answer comes while the page is being unloaded.
      const answer = prompt(config.question + question);
      return answer ? decodeValue(JSON.parse(answer), bytes) : undefined;
    },
    on: (channel: string, listener: (...args: unknown[]) => void) => {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
      return ipcRenderer;
    },
    once: (channel: string, listener: (...args: unknown[]) => void) => {
      const once = Object.assign(
        (...args: unknown[]) => {
          ipcRenderer.removeListener(channel, once);
          listener(...args);
        },
        { listener },
      );
      return ipcRenderer.on(channel, once);
    },
    removeListener: (channel: string, listener: (...args: unknown[]) => void) => {
      const list = [...(listeners.get(channel) ?? [])];
      const index = list.findLastIndex(
        (entry) => entry === listener || (entry as { listener?: unknown }).listener === listener,
      );
      if (index >= 0) list.splice(index, 1);
      listeners.set(channel, list);
      return ipcRenderer;
    },
    removeAllListeners: (channel?: string) => {
      if (channel === undefined) listeners.clear();
      else listeners.delete(channel);
      return ipcRenderer;
    },
    off: (channel: string, listener: (...args: unknown[]) => void) => ipcRenderer.removeListener(channel, listener),
    addListener: (channel: string, listener: (...args: unknown[]) => void) => ipcRenderer.on(channel, listener),
  };
  const store: { files?: DroppedFile[]; lastKey?: KeyboardEvent } = {};
  const electron = {
    ipcRenderer,
    webUtils: {
      getPathForFile: (file: File) =>
        store.files?.find(({ name, size }) => name === file.name && (size === null || size === file.size))?.path ?? "",
    },
    contextBridge: {
      exposeInMainWorld: (key: string, api: unknown) => void page.call("expose", key, api),
    },
  };

  const receive = (message: MainMessage) => {
    if (message.kind === "settled") {
      waiting.get(message.id)?.(message);
      waiting.delete(message.id);
      return;
    }
    const args = decodeValue(message.args, bytes) as unknown[];
    for (const listener of listeners.get(message.channel) ?? []) {
      try {
        listener({ sender: ipcRenderer }, ...args);
      } catch (error) {
        // One listener's failure is its own; the page's console reports it.
        reportError(error);
      }
    }
  };
  const runPreload = (script: PreloadScript) => {
    const module = { exports: {} };
    const load = (name: string) => {
      if (name === "electron") return electron;
      throw new Error(`module not found: ${name}`);
    };
    try {
      script(load, module, module.exports, { argv: config.argv, env: {}, platform: config.platform, type: "renderer" });
    } catch (error) {
      tell({ kind: "preload-failed", error: String((error as Error)?.stack ?? error) });
      throw error;
    }
  };
  addEventListener(
    "keydown",
    (event) => {
      store.lastKey = event;
    },
    true,
  );
  addEventListener(
    "contextmenu",
    (event) => {
      const params = describeContextMenu(event);
      // The page may still refuse it.
      setTimeout(() => {
        if (!event.defaultPrevented) tell({ kind: "context-menu", params });
      });
    },
    true,
  );
  Object.defineProperty(world, config.receiver, { value: Object.assign(receive, { runPreload, store }) });
}
