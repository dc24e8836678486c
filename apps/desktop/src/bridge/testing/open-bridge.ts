/*
 * Runs the desktop bridge without Electron: tests get the real registration code and the real page
 * objects, joined in one process. `openBridge` gives `registerDesktopIpc` a fake `ipcMain` that
 * stores handlers and listeners, and `ipcOf` calls those as a page's script would, with a sender
 * and a frame. Messages to the page go through the fake page's `send`, which records them and
 * passes them to its listeners. Values are structured-cloned on the way, as between real
 * processes, so the two ends can't share objects.
 */
import { EventEmitter } from "node:events";
import type { IpcInvokeEvent, PlatformWebContents } from "../../platform/web-contents.ts";
import { isAllowedDesktopAppUrl } from "../../security/desktop-security.ts";
import type { BridgePlatform } from "../bridge-context.ts";
import { type Components, type SuppliedComponents, standIns } from "../components/components.ts";
import { createPageObjects, type DesktopPageObjects } from "../page/create-page-objects.ts";
import type { PageIpc } from "../page/page-object.ts";
import { type DesktopIpcDependencies, registerDesktopIpc } from "../register-desktop-ipc.ts";
import { createSenderCheck } from "../sender.ts";

export const APP_URL = "http://localhost:4000/desktop";
export const SETTINGS_PAGE = "/app/src/settings-window/index.html";

type Listener = (event: unknown, payload: unknown) => void;

/** A page without a browser. It connects the bridge's two ends. */
export class FakePage extends EventEmitter {
  readonly id: number;
  readonly mainFrame: { url: string; parent: null };
  /**
   * Kept apart from the page's own events, so a channel name can't clash with `destroyed`.
   */
  readonly heard = new EventEmitter();
  readonly sent: unknown[][] = [];
  zoomFactor = 1;
  isGone = false;

  constructor(id: number, url: string) {
    super();
    this.id = id;
    this.mainFrame = { url, parent: null };
  }

  isDestroyed = () => this.isGone;

  send(channel: string, payload: unknown): void {
    // Keeps the payload itself, not a clone. It is recorded before cloning, so it is listed even
    // if `structuredClone` throws.
    this.sent.push([channel, payload]);
    this.heard.emit(channel, {}, structuredClone(payload));
  }

  destroy(): void {
    // Set before the event, so that listeners already see `isDestroyed()` return true. The main
    // window reads the same flag.
    this.isGone = true;
    this.emit("destroyed");
  }
}

/** Tests pass only the operations that they need, while the client passes whole components. */
export type ComponentParts = { [Name in keyof Components]?: Partial<Components[Name]> };

/** Registers the bridge over fake windows, and returns both ends. */
export function openBridge({
  components = {},
  pickFiles = async () => [],
  runtimeProfile = "dev",
  systemPlatform = "linux",
  ...platform
}: Partial<Omit<DesktopIpcDependencies, "components">> &
  Partial<Omit<BridgePlatform, "ipcMain">> & { components?: ComponentParts } = {}) {
  const handlers = new Map<string, (event: IpcInvokeEvent, ...args: unknown[]) => unknown>();
  const messages = new EventEmitter();
  const ipcMain = {
    handle(channel: string, handler: (event: IpcInvokeEvent, ...args: unknown[]) => unknown) {
      if (handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`);
      handlers.set(channel, handler);
    },
    on: messages.on.bind(messages),
  };
  const page = new FakePage(1, APP_URL);
  const mainWindow = { webContents: page, isDestroyed: () => page.isGone, isVisible: () => true };
  // A platform entry from the caller replaces the default one as a whole: passing `app` also drops
  // its `getVersion`.
  const dependencies = {
    components: completeParts(components),
    getMainWindow: () => mainWindow,
    pickFiles,
    platform: {
      app: { isPackaged: false, getVersion: () => "1.2.3" },
      BrowserWindow: {
        // Another `FakePage` passed to `ipcOf` belongs to no window and gets null here.
        fromWebContents: (contents: unknown) => (contents === page ? mainWindow : null),
        getFocusedWindow: () => null,
      },
      ipcMain,
      shell: {},
      ...platform,
    },
    runtimeProfile,
    senders: createSenderCheck({
      getMainWindow: () => mainWindow as never,
      isAllowedAppUrl: (url) => isAllowedDesktopAppUrl(url, { runtimeProfile }),
      settingsPagePath: SETTINGS_PAGE,
    }),
    systemPlatform,
  };
  registerDesktopIpc(dependencies as unknown as DesktopIpcDependencies);

  return {
    ipcOf,
    mainWindow,
    page,
    /** The objects that the web application would find on `window`. */
    load: (getPathForFile: (file: File) => string = () => ""): DesktopPageObjects =>
      createPageObjects({ getPathForFile, ipc: ipcOf(page), window: {} as Window }),
  };

  /** The IPC of a page's bridge script. It sends from the main frame, unless a test passes another one. */
  function ipcOf(sender: FakePage, senderFrame: object | null = { ...sender.mainFrame }): PageIpc {
    // Built anew for each call. Null stays null, since the default frame only replaces undefined.
    const event = () => ({ sender: sender as unknown as PlatformWebContents, senderFrame }) as IpcInvokeEvent;
    return {
      async invoke(channel, ...args) {
        const handler = handlers.get(channel);
        // Thrown outside the `try`, so this message lacks the "Error invoking remote method"
        // prefix.
        if (!handler) throw new Error(`No handler registered for '${channel}'`);
        try {
          // The result is cloned inside the `try`, so one that can't be cloned rejects like a
          // failing handler.
          return structuredClone(await handler(event(), ...structuredClone(args)));
        } catch (error) {
          // Only text survives: a `TypeError("no")` ends in "TypeError: no". `reachedBy` strips
          // this prefix by its exact form.
          throw new Error(`Error invoking remote method '${channel}': ${error}`);
        }
      },
      send: (channel, ...args) => void messages.emit(channel, event(), ...structuredClone(args)),
      sendSync(channel) {
        // `emit` runs the listeners synchronously, so an answer they set on this object is there
        // on return. Without a listener it stays undefined.
        const question = { ...event(), returnValue: undefined };
        messages.emit(channel, question);
        return structuredClone(question.returnValue);
      },
      on: (channel, listener) => sender.heard.on(channel, listener as Listener),
      removeListener: (channel, listener) => sender.heard.removeListener(channel, listener as Listener),
    };
  }
}

function completeParts(parts: ComponentParts): SuppliedComponents {
  const defaults: Record<string, object> = standIns;
  const whole = Object.entries<object | null | undefined>(parts).map(([name, part]) => [
    name,
    part && { ...defaults[name], ...part },
  ]);
  return Object.fromEntries(whole);
}
