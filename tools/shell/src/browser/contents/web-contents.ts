/*
 * Drives one Chromium page and presents it through the interface of Electron's `webContents`. The
 * constructor builds a channel on the promised target and hands it to helpers for navigation,
 * bridge, input, screen, camera and unloading, and most methods just delegate to these. Page
 * events come back through `#tell`, which falls silent once the contents are destroyed. Zoom is
 * kept in the session by URL and is applied again after each commit. Every way to the end, whether
 * asked for, caused by the page or by a target that never came, leads through `#end`, which does
 * its work once.
 */
import { EventEmitter } from "node:events";
import { readFileSync } from "node:fs";
import { pathToFileURL } from "node:url";
import type { Rectangle } from "../../../../../apps/desktop/src/platform/events.ts";
import type { PlatformImage } from "../../../../../apps/desktop/src/platform/images.ts";
import type { PlatformWebContents, WebPreferences } from "../../../../../apps/desktop/src/platform/web-contents.ts";
import { print } from "../../print.ts";
import { createIpcScope, type IpcScope } from "../bridge/ipc-main.ts";
import { createPageBridge, type PageBridge } from "../bridge/page-bridge.ts";
import type { BrowserHost } from "../browser-host.ts";
import { bury } from "../bury.ts";
import { createPageChannel, type PageChannel } from "../chromium/page-channel.ts";
import type { PageTarget } from "../chromium/page-targets.ts";
import type { Protocol } from "../chromium/protocol.ts";
import { createEvent } from "../create-event.ts";
import { createPageInput, type PageInput } from "../input/page-input.ts";
import { watchAnswers } from "../input/watch-answers.ts";
import { awaitTitle } from "../page-functions/await-title.ts";
import type { Session } from "../session/session.ts";
import { createEditing, type Editing } from "./editing.ts";
import { createFind } from "./find-in-page.ts";
import type { Frame } from "./frames.ts";
import { interceptRequests, interceptWorkerRequests } from "./intercept-requests.ts";
import { createNavigation, type Navigation } from "./navigation.ts";
import { createPageCamera, type PageCamera } from "./page-camera.ts";
import { createPageDebugger } from "./page-debugger.ts";
import { createPageScreen, type PageScreen, type Presentation } from "./page-screen.ts";
import { createUnloading, type Unloading } from "./unloading.ts";

export interface WebContentsOptions {
  id: number;
  session: Session;
  /**
   * May still be pending while the contents are constructed and used. If it rejects, the contents
   * end as if the page had closed.
   */
  target: Promise<PageTarget>;
  preferences: WebPreferences;
  size: Size;
  ipcMain: IpcScope;
  clipboard: BrowserHost["clipboard"];
  createImage: BrowserHost["createImage"];
  /**
   * Focus is kept outside, since it is shared: `of` tells whether these contents have it, and
   * `take` claims it for them.
   */
  focus: { of(contents: WebContents): boolean; take(contents: WebContents): void };
  onKeysLeft: BrowserHost["takeKeys"];
}

interface Size {
  width: number;
  height: number;
}

/** Electron's names for the reasons why a process ended, by Chromium's names. */
const GONE_REASONS: Record<string, string> = { normal: "clean-exit", abnormal: "abnormal-exit" };

export class WebContents extends EventEmitter implements PlatformWebContents {
  readonly id: number;
  readonly session: Session;
  readonly ipc: IpcScope = createIpcScope();
  readonly navigationHistory = {
    // Tries at once and, if that fails, a second time after the next "dom-ready". A failure of the
    // second try is ignored.
    clear: () => {
      const clear = () => this.channel.send("Page.resetNavigationHistory");
      // Retries later: Chromium announces a new document a moment before it accepts this command for it.
      clear().catch(() => this.once("dom-ready", () => this.#attempt(clear())));
    },
  };
  readonly debugger: ReturnType<typeof createPageDebugger>;
  /** A person's mouse and keyboard, for the live page and tests. */
  readonly input: PageInput;
  readonly editing: Editing;
  readonly #createImage: BrowserHost["createImage"];
  /** Chromium's debugging protocol for this page, also for the live page. */
  readonly channel: PageChannel;
  readonly #navigation: Navigation;
  readonly #bridge: PageBridge;
  readonly #unloading: Unloading;
  readonly #find: ReturnType<typeof createFind>;
  readonly #target: Promise<PageTarget>;
  readonly #focus: WebContentsOptions["focus"];
  readonly #screen: PageScreen;
  readonly #camera: PageCamera;
  /** Called once there is something to see. */
  onFirstPaint: () => void = () => {};
  /** Called once the page has ended, after the listeners of its "destroyed" event. */
  onEnd: () => void = () => {};
  /**
   * Set once by `#end` and never reset. From then on `#tell` emits nothing.
   */
  #destroyed = false;
  /**
   * True from a crash until the next document commits. Meanwhile `requestClose` doesn't wait for
   * the page.
   */
  #crashed = false;
  /** Functions that unsubscribe from the session's events. */
  readonly #interests: (() => void)[] = [];
  #windowOpenHandler: (details: { url: string }) => unknown = () => {};

  constructor(options: WebContentsOptions) {
    super();
    const { id, session, target, preferences, size, ipcMain, focus, clipboard, createImage } = options;
    this.setMaxListeners(0);
    this.id = id;
    this.session = session;
    this.#target = target;
    this.#focus = focus;
    this.#createImage = createImage;
    const channel = createPageChannel(target);
    this.channel = channel;
    // Field initializers run right after `super()`, so `#tell` already exists here. As an arrow
    // function it keeps its `this` when the helpers call it.
    const emit = this.#tell;
    this.#navigation = createNavigation({
      target,
      channel,
      emit,
      // Must not be called before the constructor is done, because `#screen` is assigned further
      // down. The zoom is read anew here since the committed document may have another URL, and
      // with it another factor.
      onCommit: () => {
        // A new document shows that the page has a working process again.
        this.#crashed = false;
        if (preferences.focusOnNavigation !== false) focus.take(this);
        this.#screen.begin();
        this.#zoom();
      },
    });
    channel.post("Page.enable");
    channel.post("Runtime.enable");
    // In a test, prints the page's errors, as nobody sees its console.
    if (process.env.ORVANE_SHELL_SOCKET) {
      channel.on("Runtime.exceptionThrown", ({ exceptionDetails }) => {
        print(`Page ${id} threw ${describeException(exceptionDetails)}`);
      });
    }
    channel.post("Page.setLifecycleEventsEnabled", { enabled: true });
    channel.on("Page.lifecycleEvent", ({ frameId, name }) => {
      if (this.#destroyed || name !== "firstContentfulPaint") return;
      // Lets only the main frame through, whose parent is null. For an unknown frame the
      // expression gives undefined, which also differs from null, so that is skipped too.
      if (this.#navigation.frame(frameId)?.parent !== null) return;
      this.onFirstPaint();
      // Replaces the callback after its first call, so that later documents don't trigger it
      // again.
      this.onFirstPaint = () => {};
    });
    // The session can serve other pages and outlive this one, so `#end` has to call these
    // functions. Otherwise its events would still reach a page that has ended.
    this.#interests.push(
      interceptRequests(channel, this.#navigation, session.webRequest),
      session.zoom.onChange(() => this.#zoom()),
    );
    // The preload script is read synchronously, so a path that can't be read makes the constructor
    // throw.
    this.#bridge = createPageBridge({
      channel,
      sender: this,
      frame: this.#navigation.frame,
      scopes: [this.ipc, ipcMain],
      preload: preferences.preload ? readFileSync(preferences.preload, "utf8") : null,
      argv: preferences.additionalArguments ?? [],
      isWatched: async () => (await target).watchers > 0,
      clipboard,
      // Looks the handler up at each call, so one that is set after construction takes effect.
      onOpenWindow: (url) => this.#windowOpenHandler({ url }),
      onPermissionRequest: (request, frame) => session.permissions.request(this, request, frame),
      onContextMenu: ({ x, y, ...params }) => {
        // Turns the viewer's screen pixels back into pixels of the window: at a density of 2, x =
        // 301 becomes 150.5 and is rounded to 151.
        const density = this.#screen.density();
        emit("context-menu", createEvent(), { ...params, x: Math.round(x / density), y: Math.round(y / density) });
      },
    });
    this.#unloading = createUnloading({ target, channel, emit });
    this.#find = createFind(this.#bridge, emit);
    channel.on("Page.windowOpen", ({ url }) => this.#windowOpenHandler({ url }));
    channel.post("Page.setDownloadBehavior", { behavior: "deny" });
    channel.on("Page.downloadWillBegin", session.tellDownload);
    // The person has clicked a link with the middle button, or with a key held down.
    channel.on("Page.frameRequestedNavigation", ({ disposition, url }) => {
      // Other dispositions, such as a link that opens in the current tab, are no request for a
      // window and are left alone.
      if (disposition === "newTab" || disposition === "newWindow") this.#windowOpenHandler({ url });
    });
    this.editing = createEditing({ bridge: this.#bridge, channel, clipboard });
    this.input = createPageInput({
      bridge: this.#bridge,
      channel: watchAnswers(channel, emit),
      // A function rather than a value: `#screen` doesn't exist yet at this point, and the scale
      // changes with zoom and density.
      scale: () => this.#screen.inputScale(),
      emit,
    });
    this.debugger = createPageDebugger({
      channel,
      input: this.input,
      zoomFactor: () => this.zoomFactor,
      onKeysLeft: options.onKeysLeft,
    });
    this.#screen = createPageScreen(channel, size);
    this.#camera = createPageCamera(channel);
    // Follows the page as soon as it exists. Without a target there will never be one, so the
    // contents end and "destroyed" is still emitted.
    void target.then(
      (page) => this.#follow(page),
      () => this.#end(),
    );
  }

  get mainFrame(): Frame {
    return this.#navigation.mainFrame();
  }

  get zoomFactor(): number {
    return this.session.zoom.of(this.mainFrame.url);
  }

  /**
   * Stores the factor in the session under the current URL and doesn't touch the screen itself.
   * The screen follows through the `onChange` listener from the constructor.
   */
  set zoomFactor(factor: number) {
    this.session.zoom.set(this.mainFrame.url, factor);
  }

  loadURL(url: string): Promise<void> {
    return this.#navigation.load(url);
  }

  loadFile(
    path: string,
    { query = {}, hash = "" }: { query?: Record<string, string>; hash?: string } = {},
  ): Promise<void> {
    // Escapes characters such as "#" and "?" in the path, so they can't be taken for the start of
    // a hash or query. Those are added afterwards: `b.html` with the query `{ id: "7" }` and the
    // hash "top" ends in `b.html?id=7#top`.
    const url = pathToFileURL(path);
    url.search = new URLSearchParams(query).toString();
    url.hash = hash;
    return this.loadURL(url.href);
  }

  getURL(): string {
    return this.#navigation.url();
  }

  isLoadingMainFrame(): boolean {
    return this.#navigation.isLoadingMainFrame();
  }

  isDestroyed(): boolean {
    return this.#destroyed;
  }

  isFocused(): boolean {
    return this.#focus.of(this);
  }

  focus(): void {
    this.#focus.take(this);
  }

  /** The page's window or view calls this to change how the page is seen. */
  present(change: Partial<Presentation>): void {
    this.#screen.present(change);
  }

  reload(): void {
    this.#navigation.reload({ ignoreCache: false });
  }

  reloadIgnoringCache(): void {
    this.#navigation.reload({ ignoreCache: true });
  }

  forcefullyCrashRenderer(): void {
    this.#attempt(this.#target.then((target) => target.endHungProcess()));
  }

  /**
   * Closes without asking the page unless `waitForBeforeUnload` is set; then the page may refuse
   * and stay open.
   */
  close({ waitForBeforeUnload = false } = {}): void {
    if (waitForBeforeUnload) void this.requestClose();
    else this.destroy();
  }

  /** Asks the page to close. Resolves to false if it refuses. */
  async requestClose(): Promise<boolean> {
    // A crashed page can't answer, and one without a URL has nothing to lose, so both are
    // destroyed at once instead of being asked.
    if (this.#crashed || !this.getURL()) {
      this.destroy();
      return true;
    }
    return this.#unloading.requestClose();
  }

  destroy(): void {
    this.#end();
  }

  #end(): void {
    // Closing the target below also makes `page.ended` resolve, which leads back here. The flag is
    // set before anything else, so that second call does nothing.
    if (this.#destroyed) return;
    this.#destroyed = true;
    // Waits for a target that is still pending, so that a page which appears after `destroy` gets
    // closed too. If the target failed, there is nothing to close.
    void this.#target.then(
      (target) => target.close(),
      () => {},
    );
    for (const end of this.#interests) end();
    bury(this);
    // Emits directly, because `#tell` is already silent. `onEnd` comes after it, so listeners run
    // before the owner cleans up.
    this.emit("destroyed");
    this.onEnd();
  }

  send(channel: string, ...args: unknown[]): void {
    this.#bridge.send(channel, args);
  }

  /**
   * Waits for a running load first, so the code meets the loaded document. A promise from the code
   * is awaited, and its result arrives as a copied value, not as a reference to an object in the
   * page.
   */
  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    if (this.#navigation.isLoading()) await new Promise<void>((resolve) => this.once("did-stop-loading", resolve));
    const { result, exceptionDetails } = await this.channel.send("Runtime.evaluate", {
      expression: code,
      awaitPromise: true,
      returnByValue: true,
      userGesture,
    });
    // Chromium reports an exception in the page as part of a successful answer, so it has to be
    // turned into a rejection here.
    if (exceptionDetails) throw new Error(describeException(exceptionDetails));
    return result.value;
  }

  async capturePage(area?: Rectangle): Promise<PlatformImage> {
    return this.#createImage(await this.picture(area));
  }

  async picture(area?: Rectangle): Promise<Buffer> {
    // Scales down to the window's size: while a person watches on a screen with finer pixels, the page is larger.
    const clip = { clip: { ...(area ?? this.#screen.area()), scale: 1 / this.#screen.density() } };
    // `clip` is in the page's pixels, and its scale undoes the density: 0.5 for a density of 2. A
    // page whose window is minimized is restored for the picture and minimized again afterwards if
    // it should still be hidden.
    const { data } = await this.#screen.whileVisible(() => this.#camera.take({ format: "png", ...clip }));
    return Buffer.from(data, "base64");
  }

  async inspectorPath(): Promise<string> {
    return `/devtools/page/${(await this.#target).id}`;
  }

  openDevTools(): void {}

  setWindowOpenHandler(handler: (details: { url: string }) => { action: "deny" }): void {
    this.#windowOpenHandler = handler;
  }

  findInPage(...args: Parameters<PlatformWebContents["findInPage"]>): number {
    return this.#find.findInPage(...args);
  }

  stopFindInPage(action: Parameters<PlatformWebContents["stopFindInPage"]>[0]): void {
    this.#find.stopFindInPage(action);
  }

  copyImageAt(x: number, y: number): void {
    this.#attempt(this.editing.copyPictureAt(x, y));
  }

  paste(): void {
    this.#attempt(this.editing.run("paste"));
  }

  replaceMisspelling(text: string): void {
    this.#attempt(this.editing.replaceWord(text));
  }

  /** Ignores failures: the page may close or load another document at any moment. */
  #attempt(work: Promise<unknown>): void {
    work.catch(() => {});
  }

  /** Emits an event, unless the page has ended. */
  readonly #tell = (event: string, ...args: unknown[]): void => {
    if (!this.#destroyed) this.emit(event, ...args);
  };

  /**
   * Removes Chromium's own blank page, which is in the history if the first load comes late. Entries that the page adds
   * while it starts have to stay.
   */
  async #forgetBlankPage(): Promise<void> {
    const { currentIndex, entries } = await this.channel.send("Page.getNavigationHistory");
    // Clears the history only for exactly two entries with the page on the second. With a blank
    // page, a document and one entry added by it, there are three, so all of them stay.
    if (currentIndex !== 1 || entries.length !== 2 || entries[0]!.url !== "about:blank") return;
    await this.channel.send("Page.resetNavigationHistory");
  }

  #zoom(): void {
    this.#screen.present({ zoomFactor: this.zoomFactor });
  }

  #follow(page: PageTarget): void {
    void page.ended.then(() => this.#end());
    page.onWorker = (worker) => interceptWorkerRequests(worker, this.session.webRequest);
    // Watches the document itself: Chromium reports a new title only with the next navigation, and the URL until then.
    const followTitle = async () => {
      // Each round passes on the title seen last and waits for the answer of `awaitTitle`. An
      // empty title is remembered but not announced, and undefined ends the loop.
      let shown: string | undefined = "";
      while (shown !== undefined) {
        shown = await this.#bridge.run(awaitTitle, shown);
        if (shown) this.#tell("page-title-updated", createEvent(), shown);
      }
    };
    // Runs for each new document, since a title loop belongs to the document in which it was
    // started.
    this.on("dom-ready", () => {
      this.#attempt(followTitle());
      this.#attempt(this.#forgetBlankPage());
    });
    // Sets the flag before the event, so that a listener which calls `requestClose` destroys the
    // page instead of waiting for it. A status that `GONE_REASONS` doesn't list is passed on
    // unchanged.
    page.onCrash = ({ status, errorCode }) => {
      this.#crashed = true;
      this.#tell("render-process-gone", createEvent(), { reason: GONE_REASONS[status] ?? status, exitCode: errorCode });
      this.#navigation.lose();
    };
  }
}

/**
 * Prefers the description, which for an Error object holds its message and stack. A thrown value
 * without one leaves Chromium's general text.
 */
const describeException = ({ exception, text }: Protocol.Runtime.ExceptionDetails): string =>
  exception?.description ?? text;
