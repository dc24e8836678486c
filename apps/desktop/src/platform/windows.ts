import type { Listen, PlatformEvent, Rectangle } from "./events.ts";
import type { PlatformWebContents, WebPreferences } from "./web-contents.ts";

export interface WindowOptions extends Partial<Rectangle> {
  /** Whether the click that focuses the window also reaches its page. */
  acceptFirstMouse?: boolean;
  autoHideMenuBar?: boolean;
  backgroundColor?: string;
  /** Without a frame, the window shows only its page. */
  frame?: boolean;
  fullscreenable?: boolean;
  icon?: string;
  maximizable?: boolean;
  minHeight?: number;
  minimizable?: boolean;
  minWidth?: number;
  modal?: boolean;
  parent?: PlatformWindow;
  resizable?: boolean;
  show?: boolean;
  title?: string;
  titleBarStyle?: "default" | "hidden" | "hiddenInset";
  trafficLightPosition?: { x: number; y: number };
  alwaysOnTop?: boolean;
  skipTaskbar?: boolean;
  webPreferences?: WebPreferences;
}

export interface PlatformWindowClass {
  // biome-ignore lint/suspicious/noExplicitAny: Electron's own option type is wider; callers pass WindowOptions.
  new (options?: any): PlatformWindow;
  fromWebContents(contents: PlatformWebContents): PlatformWindow | null;
  getAllWindows(): PlatformWindow[];
  getFocusedWindow(): PlatformWindow | null;
}

export interface WindowEvents {
  blur: [];
  close: [event: PlatformEvent];
  closed: [];
  "enter-full-screen": [];
  focus: [];
  hide: [];
  "leave-full-screen": [];
  maximize: [];
  minimize: [];
  move: [];
  /** The page's title has changed. The window takes it over, unless the event is prevented. */
  "page-title-updated": [event: PlatformEvent, title: string];
  "ready-to-show": [];
  resize: [];
  responsive: [];
  restore: [];
  show: [];
  unmaximize: [];
  unresponsive: [];
}

export interface PlatformBaseWindow {
  readonly id: number;
  isDestroyed(): boolean;
}

export interface PlatformWindow extends PlatformBaseWindow {
  readonly webContents: PlatformWebContents;
  readonly contentView: PlatformContentView;

  loadURL(url: string): Promise<void>;
  loadFile(path: string, options?: { query?: Record<string, string>; hash?: string }): Promise<void>;

  close(): void;
  /** Closes the window at once. Neither a "close" listener nor its page can prevent that. */
  destroy(): void;

  show(): void;
  showInactive(): void;
  hide(): void;
  focus(): void;
  minimize(): void;
  maximize(): void;
  restore(): void;
  setFullScreen(flag: boolean): void;
  isFocused(): boolean;
  isFullScreen(): boolean;
  isMaximized(): boolean;
  isMinimized(): boolean;
  isVisible(): boolean;

  getBounds(): Rectangle;
  getContentBounds(): Rectangle;
  getNormalBounds(): Rectangle;
  setBounds(bounds: Partial<Rectangle>): void;
  setContentSize(width: number, height: number): void;
  setPosition(x: number, y: number): void;

  /** A floating window stays above those of other programs. */
  setAlwaysOnTop(flag: boolean, level?: "floating"): void;
  flashFrame(flag: boolean): void;
  setBackgroundColor(color: string): void;
  setMenuBarVisibility(visible: boolean): void;
  setTitle(title: string): void;
  /** macOS only. */
  setWindowButtonPosition(position: { x: number; y: number } | null): void;
  /** macOS only. */
  setWindowButtonVisibility(visible: boolean): void;

  on: Listen<WindowEvents>;
  once: Listen<WindowEvents>;
  removeListener: Listen<WindowEvents>;
}

export interface PlatformContentView {
  addChildView(view: PlatformBaseView, index?: number): void;
  removeChildView(view: PlatformBaseView): void;
}

export interface PlatformViewClass {
  new (options?: { webPreferences?: WebPreferences }): PlatformView;
}

export interface PlatformBaseView {
  getBounds(): Rectangle;
  getVisible(): boolean;
  setBackgroundColor(color: string): void;
  setBounds(bounds: Rectangle): void;
  setVisible(visible: boolean): void;
}

/** A page of its own, laid over a window's page. */
export interface PlatformView extends PlatformBaseView {
  readonly webContents: PlatformWebContents;
}
