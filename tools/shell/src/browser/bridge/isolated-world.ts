import type { ContextMenuParams } from "../../../../../apps/desktop/src/platform/web-contents.ts";
import type { pasteContent, selectedText } from "../page-functions/clipboard-actions.ts";
import type { describeContextMenu } from "../page-functions/describe-context-menu.ts";
import type { Search } from "../page-functions/find-text.ts";
import type { PermissionRequest } from "../page-functions/guard-permissions.ts";
import type { linkWorlds } from "./link-worlds.ts";
import type { ByteText, decodeValue, encodeValue } from "./wire-values.ts";

/** What a page tells the main process. */
export type PageMessage =
  | { kind: "invoke"; id: number; channel: string; args: unknown }
  | { kind: "send"; channel: string; args: unknown }
  | Question
  | { kind: "preload-failed"; error: string }
  | { kind: "open-window"; url: string }
  | { kind: "request-permission"; id: number; request: PermissionRequest }
  | { kind: "copied"; text: string }
  | { kind: "read-clipboard"; id: number }
  | { kind: "context-menu"; params: Omit<ContextMenuParams, "frame"> };

/** What the main process tells a page. */
export type MainMessage =
  { kind: "settled"; id: number; value?: unknown; error?: string } | { kind: "event"; channel: string; args: unknown };

/** A synchronous request: the page is paused until the answer is there. */
export type Question =
  | { kind: "ask"; channel: string; args: unknown }
  /** Asks where the file in `store.file` lies. */
  | { kind: "ask-path" };

export interface IsolatedWorldConfig {
  /** Name of the hello event between the page's worlds. */
  hello: string;
  /** Name of the function by which the page reaches the main process. */
  line: string;
  /** Name of the function by which the main process reaches this world. */
  receiver: string;
  argv: string[];
  platform: string;
}

/** Shared by the functions that run in this world, as long as the document lives. */
export interface WorldStore {
  /** The main process's response to the last synchronous request. */
  answer?: unknown;
  file?: File;
  /** A file input into which the main process puts files of the computer. */
  fileField?: HTMLInputElement;
  lastKey?: KeyboardEvent;
  search?: Search;
  paste(): Promise<void>;
}

interface Tools {
  linkWorlds: typeof linkWorlds;
  encodeValue: typeof encodeValue;
  decodeValue: typeof decodeValue;
  describeContextMenu: typeof describeContextMenu;
  pasteContent: typeof pasteContent;
  selectedText: typeof selectedText;
}

export type PreloadScript = (
  require: (name: string) => unknown,
  module: { exports: object },
  exports: object,
  process: object,
) => void;

/**
 * The world in which the page's bridge script runs: it alone can reach the main process.
 *
 * Pages get it as source text, so it uses nothing from outside itself but globals.
 */
export function startIsolatedWorld(config: IsolatedWorldConfig, tools: Tools): void {
  const { linkWorlds, encodeValue, decodeValue, describeContextMenu, pasteContent, selectedText } = tools;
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
  const store: WorldStore = {
    paste: async () => {
      const id = ++lastId;
      const fileField = Object.assign(document.createElement("input"), { type: "file", multiple: true });
      store.fileField = fileField;
      tell({ kind: "read-clipboard", id });
      const content = await new Promise<object>((resolve) => waiting.set(id, ({ value }) => resolve(value as object)));
      pasteContent({ ...content, files: fileField.files ?? [] });
    },
  };
  const held: MainMessage[] = [];
  // Starts tasks by messages, since a timer can take a second in a hidden window.
  const { port1: nextTask, port2: taskQueue } = new MessageChannel();
  let begunMessage = "";
  let isAsking = false;
  let lastId = 0;

  const askMainProcess = (question: Question) => {
    tell(question);
    isAsking = true;
    // The main process sees the page stop here, leaves its answer in the store and lets the page go on.
    // biome-ignore lint/suspicious/noDebugger: nothing else stops a page in any window and under any policy.
    debugger;
    isAsking = false;
    const { answer } = store;
    store.answer = undefined;
    if (held.length > 0) taskQueue.postMessage(null);
    return answer;
  };
  const page = linkWorlds("bridge", config.hello);
  // The page's own scripts may find this entry, so it answers only these two requests.
  page.entry((message) => {
    const { kind, url, permission, mediaTypes } = message as Record<string, never>;
    if (kind === "open-window") tell({ kind, url: String(url) });
    if (kind !== "request-permission") return undefined;
    const id = ++lastId;
    tell({ kind, id, request: { permission: String(permission), ...(mediaTypes ? { mediaTypes } : {}) } });
    return new Promise((resolve) => waiting.set(id, ({ value }) => resolve(value === true)));
  });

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
      const answer = askMainProcess({ kind: "ask", channel, args: encodeValue(args, bytes) });
      return answer === undefined ? undefined : decodeValue(answer, bytes);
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
  const electron = {
    ipcRenderer,
    webUtils: {
      getPathForFile: (file: File) => {
        store.file = file;
        return askMainProcess({ kind: "ask-path" }) ?? "";
      },
    },
    contextBridge: {
      exposeInMainWorld: (key: string, api: unknown) => void page.call("expose", key, api),
    },
  };

  /** Joins the parts of a message, which come in their order. */
  function receivePart(part: string, isLast: boolean): void {
    begunMessage += part;
    if (!isLast) return;
    const text = begunMessage;
    begunMessage = "";
    receive(JSON.parse(text));
  }

  /** Delivers messages in their order. Those that come while the page is paused wait until its script has ended. */
  function receive(message: MainMessage): void {
    if (isAsking || held.length > 0) held.push(message);
    else deliver(message);
  }

  /** One message per task, so that the page handles an answer before the event that follows it. */
  nextTask.onmessage = () => {
    const message = held.shift();
    if (message) deliver(message);
    if (held.length > 0) taskQueue.postMessage(null);
  };

  function deliver(message: MainMessage): void {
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
        // The other listeners still run. The page's console shows the error.
        reportError(error);
      }
    }
  }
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
  // Pastes from the clipboard that the page shares with the main process. Chromium's own is separate.
  addEventListener(
    "paste",
    (event) => {
      if (!event.isTrusted) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      void store.paste();
    },
    true,
  );
  for (const type of ["copy", "cut"] as const) {
    const note = ({ clipboardData, defaultPrevented }: ClipboardEvent) => {
      const text = defaultPrevented ? clipboardData?.getData("text/plain") : selectedText(document.activeElement);
      if (text) tell({ kind: "copied", text });
    };
    // Added at each event, so that it runs after the page's own listeners.
    addEventListener(type, () => addEventListener(type, note, { once: true }), true);
  }
  addEventListener(
    "contextmenu",
    (event) => {
      const params = describeContextMenu(event, selectedText);
      // Waits for the page's own listeners, which may prevent the menu.
      setTimeout(() => {
        if (!event.defaultPrevented) tell({ kind: "context-menu", params });
      });
    },
    true,
  );
  Object.defineProperty(world, config.receiver, { value: Object.assign(receivePart, { runPreload, store }) });
}
