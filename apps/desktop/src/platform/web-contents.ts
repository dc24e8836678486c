/*
 * Describes a page in Electron's manner, as types alone, so nothing here exists at run time. A
 * registry finds a page by its id or by focus; the page takes commands through its methods and
 * reports back through listeners, whose names and argument tuples come from one event map.
 * Requests from the page's scripts arrive through its `ipc` scope instead, with an event that
 * tells which page and frame asked. Windows and views both expose such a page, so code can work on
 * it without knowing which of them shows it.
 */
import type { Listen, PlatformEvent, Rectangle } from "./events.ts";
import type { PlatformFrame } from "./frames.ts";
import type { PlatformImage } from "./images.ts";
import type { PlatformSession } from "./session.ts";

/**
 * A field left out takes the platform's default, so code that depends on a setting must name it.
 * Windows and views receive these when they are created.
 */
export interface WebPreferences {
  additionalArguments?: string[];
  allowRunningInsecureContent?: boolean;
  contextIsolation?: boolean;
  devTools?: boolean;
  /** Whether the page takes the focus with every document that it loads; it does by default. */
  focusOnNavigation?: boolean;
  nodeIntegration?: boolean;
  /**
   * Pages with the same partition share one session. Electron keeps it on disk if the name starts
   * with `persist:`, and in memory otherwise.
   */
  partition?: string;
  preload?: string;
  sandbox?: boolean;
  webSecurity?: boolean;
  webviewTag?: boolean;
}

export interface NavigationStart {
  readonly url: string;
  readonly isMainFrame: boolean;
  readonly isSameDocument: boolean;
}

/**
 * Electron doesn't raise `will-navigate` for `loadURL` or for moves within a document, so a
 * listener there doesn't see these.
 */
export interface CancellableNavigation extends PlatformEvent {
  readonly url: string;
  readonly isMainFrame: boolean;
}

export interface ContextMenuParams {
  readonly x: number;
  readonly y: number;
  readonly linkURL: string;
  readonly srcURL: string;
  readonly mediaType: string;
  readonly hasImageContents: boolean;
  readonly selectionText: string;
  readonly misspelledWord: string;
  readonly dictionarySuggestions: string[];
  readonly isEditable: boolean;
  readonly editFlags: {
    readonly canUndo: boolean;
    readonly canRedo: boolean;
    readonly canCut: boolean;
    readonly canCopy: boolean;
    readonly canPaste: boolean;
    readonly canSelectAll: boolean;
  };
  /**
   * Can be null, because the frame may have navigated or gone by the time it is read.
   */
  readonly frame: PlatformFrame | null;
  readonly menuSourceType: string;
}

export interface KeyInput {
  readonly type: string;
  /**
   * What the layout yields, while `code` names the physical key: on a French keyboard, the key
   * labelled A gives `a` here and `KeyQ` there.
   */
  readonly key: string;
  readonly code: string;
  readonly isAutoRepeat: boolean;
  readonly shift: boolean;
  readonly control: boolean;
  readonly alt: boolean;
  readonly meta: boolean;
}

export interface FindResult {
  /**
   * The number that `findInPage` returned, which tells a late result of an earlier search from one
   * of the present search.
   */
  readonly requestId: number;
  readonly activeMatchOrdinal: number;
  readonly matches: number;
  readonly finalUpdate: boolean;
}

/**
 * Frames inside the page report their failures too, so a listener that replaces the whole page
 * must look at `isMainFrame` first.
 */
type LoadFailure = [
  event: PlatformEvent,
  errorCode: number,
  errorDescription: string,
  validatedURL: string,
  isMainFrame: boolean,
];

export interface WebContentsEvents {
  "before-input-event": [event: PlatformEvent, input: KeyInput];
  "context-menu": [event: PlatformEvent, params: ContextMenuParams];
  destroyed: [];
  "did-fail-load": LoadFailure;
  "did-fail-provisional-load": LoadFailure;
  "did-finish-load": [];
  "did-navigate": [event: PlatformEvent, url: string, httpResponseCode: number];
  "did-navigate-in-page": [event: PlatformEvent, url: string, isMainFrame: boolean];
  "did-start-navigation": [details: NavigationStart];
  "did-stop-loading": [];
  "dom-ready": [];
  "found-in-page": [event: PlatformEvent, result: FindResult];
  "render-process-gone": [event: PlatformEvent, details: { reason: string; exitCode: number }];
  "will-attach-webview": [event: PlatformEvent, preferences: object, params: Record<string, string>];
  "will-navigate": [details: CancellableNavigation];
  "will-prevent-unload": [event: PlatformEvent];
  "will-redirect": [details: CancellableNavigation];
}

export interface PlatformWebContentsRegistry {
  fromId(id: number): PlatformWebContents | undefined;
  getAllWebContents(): PlatformWebContents[];
  /**
   * Gives `null` when no page has the focus, whereas `fromId` gives `undefined` for an unknown id.
   */
  getFocusedWebContents(): PlatformWebContents | null;
}

export interface PlatformWebContents {
  readonly id: number;
  readonly session: PlatformSession;
  readonly mainFrame: PlatformFrame;
  /** Messages of this page alone. */
  readonly ipc: PlatformIpcScope;
  /** What Back and Forward lead to. `clear` leaves only the present document. */
  readonly navigationHistory: { clear(): void };
  zoomFactor: number;

  loadURL(url: string): Promise<void>;
  loadFile(path: string, options?: { query?: Record<string, string>; hash?: string }): Promise<void>;
  getURL(): string;
  isLoadingMainFrame(): boolean;
  isDestroyed(): boolean;
  isFocused(): boolean;
  focus(): void;
  reload(): void;
  reloadIgnoringCache(): void;
  /** Ends the page's process, also one that hangs. "render-process-gone" follows. */
  forcefullyCrashRenderer(): void;
  /**
   * With `waitForBeforeUnload`, the page's `beforeunload` handler runs and can keep the page open;
   * "will-prevent-unload" then tells the app.
   */
  close(options?: { waitForBeforeUnload: boolean }): void;
  send(channel: string, ...args: unknown[]): void;
  // biome-ignore lint/suspicious/noExplicitAny: what a page answers is checked by the caller.
  executeJavaScript(code: string, userGesture?: boolean): Promise<any>;
  capturePage(rect?: Rectangle): Promise<PlatformImage>;
  openDevTools(options?: { mode: "detach" | "right" | "bottom" | "undocked" }): void;
  setWindowOpenHandler(handler: (details: { url: string }) => { action: "deny" }): void;

  /**
   * In Electron, `findNext: true` begins a new search, despite its name; leave it out to step
   * through the matches of the present one.
   */
  findInPage(text: string, options?: { forward?: boolean; findNext?: boolean; matchCase?: boolean }): number;
  stopFindInPage(action: "activateSelection" | "clearSelection" | "keepSelection"): void;
  copyImageAt(x: number, y: number): void;
  paste(): void;
  replaceMisspelling(text: string): void;

  on: Listen<WebContentsEvents>;
  once: Listen<WebContentsEvents>;
  removeListener: Listen<WebContentsEvents>;
}

/** A request from a page: who asks, and from which of its frames. */
export interface IpcInvokeEvent {
  readonly sender: PlatformWebContents;
  readonly senderFrame: PlatformFrame | null;
}

export interface IpcMessageEvent extends IpcInvokeEvent {
  /** The answer to a synchronous request. */
  returnValue: unknown;
}

export interface PlatformIpcScope {
  /**
   * Electron accepts one handler per channel and throws on a second, so call `removeHandler`
   * before registering again.
   */
  handle(channel: string, listener: (event: IpcInvokeEvent, ...args: unknown[]) => unknown): void;
  removeHandler(channel: string): void;
  on(channel: string, listener: (event: IpcMessageEvent, ...args: unknown[]) => void): unknown;
  removeListener(channel: string, listener: (event: IpcMessageEvent, ...args: unknown[]) => void): unknown;
}
