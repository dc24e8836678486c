/*
 * Models native windows and views in memory, so tests can run window code and inspect what it did.
 * Most window state changes take one path: refuse if destroyed, update the fields, log the event's
 * name, then emit it. Each window has its own fake page, and the answer function given to the
 * factory decides how page loads over the network end. The factory keeps its windows in a list
 * that the static lookups search.
 */
import { EventEmitter } from "node:events";
import type { Rectangle } from "../../platform/events.ts";
import type { PlatformViewClass, PlatformWindow, PlatformWindowClass, WindowOptions } from "../../platform/windows.ts";
import { cancellable, FakePage, type PageAnswer } from "./fake-page.ts";

/** A native window on no screen. Once it is destroyed its page is out of reach, as in Electron. */
export class FakeWindow extends EventEmitter {
  /**
   * Tests can still reach the page here after the window is destroyed, when `webContents` gives
   * undefined.
   */
  readonly page: FakePage;
  readonly options: WindowOptions;
  readonly views: FakeView[] = [];
  /**
   * Records state changes and some method calls in order, so a test can check their sequence.
   */
  readonly calls: string[] = [];
  backgroundColor: string | undefined;
  buttonPosition: { x: number; y: number } | null;
  contentWidth = 1200;
  isVisibleWindow: boolean;
  isMinimizedWindow = false;
  isFocusedWindow = false;
  isMaximizedWindow = false;
  isFullScreenWindow = false;
  isFlashing = false;
  normalBounds: Rectangle = { x: 10, y: 20, width: 1600, height: 980 };
  #isDestroyed = false;

  constructor(options: WindowOptions, answer: (url: string) => PageAnswer) {
    super();
    this.options = options;
    this.page = new FakePage(answer);
    this.backgroundColor = options.backgroundColor;
    this.buttonPosition = options.trafficLightPosition ?? null;
    this.isVisibleWindow = options.show ?? true;
  }

  get platform(): PlatformWindow {
    return this as unknown as PlatformWindow;
  }

  get webContents(): FakePage | undefined {
    return this.#isDestroyed ? undefined : this.page;
  }

  /**
   * The end of the list is the top of the stack. Adding a view again moves it there: with [a, b],
   * adding a gives [b, a].
   */
  readonly contentView = {
    addChildView: (view: FakeView) => {
      const index = this.views.indexOf(view);
      if (index >= 0) this.views.splice(index, 1);
      this.views.push(view);
    },
    removeChildView: (view: FakeView) => void this.views.splice(this.views.indexOf(view), 1),
  };

  loadURL = (url: string) => this.page.loadURL(url);
  loadFile = (path: string) => this.page.loadFile(path);

  /**
   * Skips the check that the other queries make, because it must also answer for a destroyed
   * window.
   */
  isDestroyed = () => this.#isDestroyed;
  isVisible = () => this.#alive(this.isVisibleWindow);
  isMinimized = () => this.#alive(this.isMinimizedWindow);
  isFocused = () => this.#alive(this.isFocusedWindow);
  isMaximized = () => this.#alive(this.isMaximizedWindow);
  isFullScreen = () => this.#alive(this.isFullScreenWindow);
  getNormalBounds = () => this.#alive(this.normalBounds);
  /**
   * Only the width can be set by a test; origin and height are fixed.
   */
  getContentBounds = () => this.#alive({ x: 0, y: 0, width: this.contentWidth, height: 800 });

  show = () => this.#change("show", { isVisibleWindow: true });
  /**
   * Clears the focus but emits just "hide". Listeners for "blur" run only when a test calls
   * `blur`; `minimize` works likewise.
   */
  hide = () => this.#change("hide", { isVisibleWindow: false, isFocusedWindow: false });
  focus = () => this.#change("focus", { isFocusedWindow: true });
  blur = () => this.#change("blur", { isFocusedWindow: false });
  minimize = () => this.#change("minimize", { isMinimizedWindow: true, isFocusedWindow: false });
  restore = () => this.#change("restore", { isMinimizedWindow: false });
  maximize = () => this.#change("maximize", { isMaximizedWindow: true });
  setFullScreen = (flag: boolean) =>
    this.#change(flag ? "enter-full-screen" : "leave-full-screen", { isFullScreenWindow: flag });

  setBackgroundColor(color: string): void {
    // The check returns its argument, so a destroyed window throws before the field is assigned.
    this.backgroundColor = this.#alive(color);
  }

  setWindowButtonPosition(position: { x: number; y: number } | null): void {
    this.buttonPosition = this.#alive(position);
  }

  setWindowButtonVisibility = () => this.calls.push("setWindowButtonVisibility");

  flashFrame(flag: boolean): void {
    this.isFlashing = this.#alive(flag);
    this.calls.push(`flashFrame ${flag}`);
  }

  /** Closes the window as the user or a quit does, unless a listener refuses. */
  close(): void {
    // A listener that calls `preventDefault` keeps the window open. Calling `destroy` directly
    // skips this event and cannot be refused.
    const event = cancellable({});
    this.emit("close", event);
    if (!event.defaultPrevented) this.destroy();
  }

  destroy(): void {
    // Makes a second call harmless, so "closed" is emitted once.
    if (this.#isDestroyed) return;
    // Set before the events go out: listeners for the page's "destroyed" and the window's "closed"
    // already find the window destroyed.
    this.#isDestroyed = true;
    this.page.close();
    this.emit("closed");
  }

  #change(event: string, fields: object): void {
    this.#alive(null);
    // Fields change before the event, so a listener that queries the window sees the new state.
    Object.assign(this, fields);
    this.calls.push(event);
    this.emit(event);
  }

  #alive<Value>(value: Value): Value {
    if (this.#isDestroyed) throw new TypeError("Object has been destroyed");
    return value;
  }
}

export class FakeView {
  readonly webContents: FakePage;
  backgroundColor = "";
  bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  isVisibleView = true;

  constructor(webContents: FakePage) {
    this.webContents = webContents;
  }

  getBounds = () => this.bounds;
  getVisible = () => this.isVisibleView;

  setBackgroundColor(color: string): void {
    this.backgroundColor = color;
  }

  setBounds(bounds: Rectangle): void {
    this.bounds = bounds;
  }

  setVisible(visible: boolean): void {
    this.isVisibleView = visible;
  }
}

export interface FakeWindowSystem {
  BrowserWindow: PlatformWindowClass;
  WebContentsView: PlatformViewClass;
  /** Every window ever made, oldest first. */
  windows: FakeWindow[];
}

/**
 * By default each load succeeds with a document. The classes are created per call, so two systems
 * share neither windows nor answers.
 */
export function createFakeWindowSystem(answer: (url: string) => PageAnswer = () => "document"): FakeWindowSystem {
  const windows: FakeWindow[] = [];
  // Destroyed windows stay in the list for tests to examine, but the lookups pass over them.
  const find = (test: (window: FakeWindow) => boolean) =>
    windows.find((window) => !window.isDestroyed() && test(window));
  class BrowserWindow extends FakeWindow {
    constructor(options: WindowOptions = {}) {
      super(options, answer);
      windows.push(this);
    }
    /**
     * Compares with the window's own page, so the page of a view inside it finds nothing and gives
     * null.
     */
    static fromWebContents = (page: unknown) => find((window) => window.page === page) ?? null;
    static getFocusedWindow = () => find((window) => window.isFocusedWindow) ?? null;
  }
  class WebContentsView extends FakeView {
    constructor() {
      // A view's page loads independently of the window's page, but asks the same answer function.
      super(new FakePage(answer));
    }
  }
  return {
    BrowserWindow: BrowserWindow as unknown as PlatformWindowClass,
    WebContentsView: WebContentsView as unknown as PlatformViewClass,
    windows,
  };
}
