/*
 * Models an application window around a page. Methods change the placement or a flag, then
 * `#change` passes size and visibility to the page and its views and announces the events in
 * microtasks. Focus isn't stored here: the desk holds it, and calls `noteFocus` on the windows
 * that gain or lose it. Closing runs through the page: `destroy` destroys it, its `onEnd` leads to
 * `#end`, and that emits "closed" and takes the window off the desk.
 */
import { EventEmitter } from "node:events";
import type { PlatformEvent, Rectangle } from "../../../../../apps/desktop/src/platform/events.ts";
import type { PlatformWindow, WindowOptions } from "../../../../../apps/desktop/src/platform/windows.ts";
import { bury } from "../bury.ts";
import type { WebContents } from "../contents/web-contents.ts";
import { createEvent } from "../create-event.ts";
import { ContentView } from "./content-view.ts";
import { createPlacement, type DisplayAt, type Placement } from "./placement.ts";

/** The part of the desk that a window uses. The desk knows all of the client's windows, and which has the focus. */
export interface WindowDesk {
  displayAt: DisplayAt;
  makeContents: MakeContents;
  add(window: Window): void;
  remove(window: Window): void;
  focused(): Window | null;
  focus(window: Window): void;
  blur(window: Window): void;
  /** Call it after anything that may have moved the keyboard focus to another page. */
  refreshFocus(): void;
}

export type MakeContents = (preferences: object | undefined, size: { width: number; height: number }) => WebContents;

/**
 * Shared by all windows of the process, so an id is never used twice. The first window gets 1.
 */
let lastId = 0;

export class Window extends EventEmitter implements PlatformWindow {
  readonly id = ++lastId;
  readonly webContents: WebContents;
  readonly contentView: ContentView;
  readonly #desk: WindowDesk;
  readonly #options: WindowOptions;
  readonly #placement: Placement;
  #visible = false;
  /** Only `hide` sets this: before the window is first shown, its page counts as visible, so that it gets ready. */
  #hidden = false;
  #destroyed = false;
  #title: string;
  #backgroundColor: string;
  #flashing = false;
  #floating = false;
  #keyContents: WebContents;

  constructor(desk: WindowDesk, options: WindowOptions = {}) {
    super();
    // Each child window adds a "closed" listener to its parent, so more than ten children would
    // otherwise set off Node's warning about a listener leak.
    this.setMaxListeners(0);
    this.#desk = desk;
    this.#options = options;
    this.#title = options.title ?? "Electron";
    this.#backgroundColor = options.backgroundColor ?? "#FFF";
    this.#placement = createPlacement(options, desk.displayAt);
    this.webContents = desk.makeContents(options.webPreferences, this.#placement.bounds());
    this.#keyContents = this.webContents;
    this.contentView = new ContentView(
      () => this.#present(),
      (hidden) => {
        // A view that is being hidden gives up the keyboard if it has it. The view then presents
        // its parent, and that lets the desk pass the focus on.
        if (this.#keyContents === hidden) this.#keyContents = this.webContents;
      },
    );
    desk.add(this);
    this.webContents.on("page-title-updated", (event: PlatformEvent, title: string) => {
      this.emit("page-title-updated", event, title);
      // Read after the emit, because listeners run synchronously and may prevent the default to
      // keep the window's title.
      if (!event.defaultPrevented) this.#title = title;
    });
    this.webContents.onFirstPaint = () => this.announce("ready-to-show");
    for (const event of ["unresponsive", "responsive"]) this.webContents.on(event, () => this.emit(event));
    this.webContents.onEnd = () => this.#end();
    const end = () => this.#destroyed || this.destroy();
    options.parent?.once("closed", end);
    // Without this, a parent that outlives many children would hold on to a listener for each of
    // them.
    this.once("closed", () => options.parent?.removeListener("closed", end));
    if (options.show === false) return;
    // No "show" event: nobody can listen yet.
    this.#visible = true;
    // Comes last because it runs `#present`, which needs the placement, the page and the content
    // view. The "focus" event waits for a microtask, so listeners added right after the
    // constructor still get it.
    desk.focus(this);
  }

  loadURL(url: string): Promise<void> {
    return this.webContents.loadURL(url);
  }

  loadFile(...args: Parameters<WebContents["loadFile"]>): Promise<void> {
    return this.webContents.loadFile(...args);
  }

  close(): void {
    void this.requestClose();
  }

  /** Resolves to false when the client or the page refuses. */
  async requestClose(): Promise<boolean> {
    const event = createEvent();
    this.emit("close", event);
    if (event.defaultPrevented) return false;
    // A "close" listener may have destroyed the window itself. That counts as closed, and the page
    // isn't asked any more.
    return this.#destroyed || this.webContents.requestClose();
  }

  /**
   * Unlike `requestClose`, this emits no "close" event, so a listener can't refuse.
   */
  destroy(): void {
    this.webContents.destroy();
  }

  isDestroyed(): boolean {
    return this.#destroyed;
  }

  show(): void {
    this.showInactive();
    // Comes after showing, so that "show" is announced before "focus". If restoring has already
    // focused the window, the desk ignores this call.
    this.#desk.focus(this);
  }

  showInactive(): void {
    if (this.#placement.minimized) this.restore();
    if (this.#visible) return;
    this.#visible = true;
    this.#hidden = false;
    this.#change("show");
  }

  hide(): void {
    if (!this.#visible) return;
    this.#visible = false;
    this.#hidden = true;
    this.#change("hide");
    // The desk answers with `noteFocus`, which announces "blur" after "hide". Nothing happens if
    // another window has the focus.
    this.#desk.blur(this);
  }

  focus(): void {
    if (this.#visible && !this.#placement.minimized) this.#desk.focus(this);
  }

  minimize(): void {
    // Only an explicit false forbids it; a missing option allows it.
    if (this.#options.minimizable === false || this.#placement.minimized) return;
    this.#placement.setMinimized(true);
    this.#change("minimize");
    this.#desk.blur(this);
  }

  maximize(): void {
    if (this.#options.maximizable === false || this.#placement.mode === "maximized") return;
    this.#placement.setMode("maximized");
    this.#change("maximize", "move", "resize");
  }

  restore(): void {
    // Undoes one step per call: a window minimised while maximised comes back maximised, and a
    // second call makes it normal. Full screen is left alone.
    if (this.#placement.minimized) {
      this.#placement.setMinimized(false);
      this.#change("restore");
      if (this.#visible) this.#desk.focus(this);
    } else if (this.#placement.mode === "maximized") {
      this.#placement.setMode("normal");
      this.#change("unmaximize", "move", "resize");
    }
  }

  setFullScreen(flag: boolean): void {
    // Ignoring a repeated call also keeps the placement from being put into full screen twice,
    // which would overwrite the mode it returns to.
    if (this.#options.fullscreenable === false || flag === this.isFullScreen()) return;
    this.#placement.setMode(flag ? "full-screen" : "normal");
    this.#change(flag ? "enter-full-screen" : "leave-full-screen", "move", "resize");
  }

  isFocused(): boolean {
    return this.#desk.focused() === this;
  }

  isFullScreen(): boolean {
    return this.#placement.mode === "full-screen";
  }

  isMaximized(): boolean {
    return this.#placement.mode === "maximized";
  }

  isMinimized(): boolean {
    return this.#placement.minimized;
  }

  isVisible(): boolean {
    return this.#visible;
  }

  getBounds(): Rectangle {
    return this.#placement.bounds();
  }

  /** A headless window has no frame. */
  getContentBounds(): Rectangle {
    return this.#placement.bounds();
  }

  getNormalBounds(): Rectangle {
    return this.#placement.normalBounds();
  }

  setBounds(bounds: Partial<Rectangle>): void {
    // Compares the real bounds before and after, as the placement rounds and limits them. With a
    // `minWidth` of 600, asking a normal window that is 600 wide for a width of 100 announces no
    // "resize".
    const before = this.#placement.bounds();
    this.#placement.move(bounds);
    const after = this.#placement.bounds();
    if (before.x !== after.x || before.y !== after.y) this.#change("move");
    if (before.width !== after.width || before.height !== after.height) this.#change("resize");
  }

  setContentSize(width: number, height: number): void {
    this.setBounds({ width, height });
  }

  setPosition(x: number, y: number): void {
    this.setBounds({ x, y });
  }

  setAlwaysOnTop(flag: boolean): void {
    this.#floating = flag;
  }

  flashFrame(flag: boolean): void {
    this.#flashing = flag;
  }

  setBackgroundColor(color: string): void {
    this.#backgroundColor = color;
  }

  setMenuBarVisibility(): void {}

  getTitle(): string {
    return this.#title;
  }

  setTitle(title: string): void {
    this.#title = title;
  }

  setWindowButtonPosition(): void {}

  setWindowButtonVisibility(): void {}

  /** Call it when the display's size has changed: a window that fills the display changes as well. */
  followDisplay(): void {
    // The placement asks the display for these bounds anew, so there is nothing to store, just the
    // page to inform.
    if (this.#placement.mode !== "normal") this.#change("move", "resize");
  }

  /** What the live page shows of the window. */
  describe() {
    return { title: this.#title, backgroundColor: this.#backgroundColor, flashing: this.#flashing };
  }

  /** What a person may do to the window, which window is its parent, and whether it stays above all others. */
  abilities() {
    const {
      frame = true,
      maximizable = true,
      minimizable = true,
      modal = false,
      parent,
      resizable = true,
    } = this.#options;
    // Without a living parent both keys are left out, so the desk doesn't take a leftover modal
    // window for one that blocks another.
    const belongsTo = parent && !parent.isDestroyed() ? { parent: parent.id, modal } : {};
    return { frame, floating: this.#floating, maximizable, minimizable, resizable, ...belongsTo };
  }

  holds(contents: WebContents): boolean {
    return contents === this.webContents || this.contentView.children.some((view) => view.webContents === contents);
  }

  giveKeysTo(contents: WebContents): void {
    // Just notes the page. The keyboard moves when the desk's `refreshFocus` next asks for
    // `keyContents`.
    this.#keyContents = contents;
  }

  /** The page that gets keyboard input, even if it's a hidden view. Once that view is gone, the window's own page. */
  keyContents(): WebContents {
    // Looked up among the children at each call, so a view that was removed loses the keyboard
    // without any reset, and has it again if it's added back.
    const view = this.contentView.children.find(({ webContents }) => webContents === this.#keyContents);
    return view && !view.webContents.isDestroyed() ? view.webContents : this.webContents;
  }

  noteFocus(): void {
    // Goes through `#change` because presenting also refreshes the desk's focus, which moves the
    // keyboard to or from the page.
    this.#change(this.isFocused() ? "focus" : "blur");
  }

  /** Emits the event a moment later, in the order of the calls, as window systems do. */
  announce(event: string | (() => void)): void {
    queueMicrotask(() => {
      // Events still waiting when the window is destroyed are dropped, so nothing follows "closed"
      // from here.
      if (this.#destroyed) return;
      if (typeof event === "string") this.emit(event);
      else event();
    });
  }

  #change(...events: string[]): void {
    this.#present();
    for (const event of events) this.announce(event);
  }

  #present(): void {
    // The page can be destroyed a little before the window: listeners of the page's "destroyed"
    // event may still change views, and that ends up here.
    if (this.#destroyed || this.webContents.isDestroyed()) return;
    const { width, height } = this.#placement.bounds();
    const visible = !this.#hidden && !this.#placement.minimized;
    this.webContents.present({ size: { width, height }, visible });
    this.contentView.presentViews(visible);
    this.#desk.refreshFocus();
  }

  #end(): void {
    // The flag is set before anything else runs, so that listeners and the desk already see a
    // destroyed window and a second call does nothing.
    if (this.#destroyed) return;
    this.#destroyed = true;
    // Has to come before the burial, after which `contentView` can't be used.
    this.contentView.presentViews(false);
    bury(this, "contentView", "id", "webContents");
    // Emitted directly, since `announce` drops the events of a destroyed window. Child windows are
    // destroyed during this call.
    this.emit("closed");
    // Comes after "closed", so a parent is still on the desk while its children leave it.
    // "window-all-closed" is thus emitted once, when the parent goes as the last one.
    this.#desk.remove(this);
  }
}
