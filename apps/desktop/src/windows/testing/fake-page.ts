import { EventEmitter } from "node:events";
import type { PlatformWebContents } from "../../platform/web-contents.ts";

/** What a server does with a request for a document. */
export type PageAnswer =
  | "document"
  /** A document with a picture that never arrives. */
  | "endless document"
  | "download"
  | "hang"
  | { errorCode: number }
  | { redirectTo: string }
  | { statusCode: number };

interface Navigation {
  url: string;
  resolve?(): void;
  reject?(error: Error): void;
}

/** A page without a browser. It reports loads, failures and replaced navigations in Electron's order. */
export class FakePage extends EventEmitter {
  readonly sent: unknown[][] = [];
  readonly ipc = new EventEmitter();
  readonly mainFrame = { url: "", parent: null };
  readonly navigationHistory = { clear: () => void this.#history.splice(0, this.#history.length - 1) };
  zoomFactor = 1;
  /** The element that the web application renders into; null when the document has none. */
  root: { attributes?: Record<string, string>; childElementCount?: number; textContent?: string } | null = {
    childElementCount: 1,
  };
  /** A page that is busy or hangs answers no script. */
  isResponsive = true;
  reloads = 0;
  pastes = 0;
  isFocusedPage = false;
  /** Searches asked of this page, with their options, and how they were ended. */
  readonly finds: ({ text: string; options: object } | string)[] = [];
  windowOpenHandler: (details: { url: string }) => { action: string } = () => ({ action: "allow" });

  #url = "";
  readonly #history: string[] = [];
  #isDestroyed = false;
  #isLoading = false;
  #navigation: Navigation | null = null;
  /** A load that goes on although its document is shown already. */
  #unfinished: Navigation | null = null;
  readonly #answer: (url: string) => PageAnswer;

  constructor(answer: (url: string) => PageAnswer) {
    super();
    this.#answer = answer;
  }

  get platform(): PlatformWebContents {
    return this as unknown as PlatformWebContents;
  }

  /** A load that the client has begun shows its address at once. */
  getURL = () => (this.#navigation?.resolve ? this.#navigation.url : this.#url);
  isLoadingMainFrame = () => this.#isLoading;
  isDestroyed = () => this.#isDestroyed;
  isFocused = () => this.isFocusedPage;

  loadURL(url: string): Promise<void> {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    this.#start({ url, resolve, reject });
    return promise;
  }

  loadFile = (path: string) => this.loadURL(`file://${path}`);

  reload(): void {
    this.reloads += 1;
    this.#start({ url: this.#url });
  }

  /** Navigates from within the page, like a link, a form or a script. Returns whether the client let it. */
  follow(url: string): boolean {
    const navigation = { url };
    this.#start(navigation);
    const event = cancellable({ url, isMainFrame: true });
    this.emit("will-navigate", event);
    if (event.defaultPrevented) this.#drop(navigation);
    return !event.defaultPrevented;
  }

  /** Changes the address without loading a document, as a router in the page does. */
  route(url: string): void {
    if (this.#navigation) this.#navigation.url = url;
    this.#commit(url);
    this.emit("did-navigate-in-page", {}, url, true);
  }

  /** The user presses Back. Returns whether there was somewhere to go. */
  goBack(): boolean {
    const url = this.#history.at(-2);
    if (url === undefined) return false;
    this.#history.length -= 2;
    this.#start({ url });
    return true;
  }

  /** The user gives up waiting. */
  stop(): void {
    if (this.#navigation) this.#drop(this.#navigation);
  }

  openWindow = (url: string) => this.windowOpenHandler({ url });

  setWindowOpenHandler(handler: (details: { url: string }) => { action: string }): void {
    this.windowOpenHandler = handler;
  }

  send(...message: unknown[]): void {
    if (this.#isDestroyed) throw new TypeError("Object has been destroyed");
    this.sent.push(message);
  }

  async executeJavaScript(code: string): Promise<unknown> {
    if (!this.isResponsive) return new Promise(() => {});
    const { root } = this;
    const element = root && {
      childElementCount: 0,
      textContent: "",
      ...root,
      getAttribute: (name: string) => root.attributes?.[name] ?? null,
    };
    return new Function("document", `return (${code});`)({ getElementById: () => element });
  }

  paste(): void {
    this.pastes += 1;
  }

  focus(): void {
    this.isFocusedPage = true;
  }

  findInPage(text: string, options: object): number {
    return this.finds.push({ text, options });
  }

  stopFindInPage(action: string): void {
    this.finds.push(action);
  }

  close(): void {
    this.#isDestroyed = true;
    this.emit("destroyed");
  }

  #start(navigation: Navigation): void {
    this.#navigation?.reject?.(new Error("ERR_ABORTED (-3)"));
    this.#unfinished?.reject?.(new Error("ERR_ABORTED (-3)"));
    this.#navigation = navigation;
    this.#isLoading = true;
    this.emit("did-start-navigation", { url: navigation.url, isMainFrame: true, isSameDocument: false });
    queueMicrotask(() => this.#proceed(navigation));
  }

  #proceed(navigation: Navigation): void {
    if (this.#navigation !== navigation || this.#isDestroyed) return;
    const answer = navigation.url.startsWith("file:") ? "document" : this.#answer(navigation.url);
    if (answer === "hang") return;
    if (answer === "document") this.#finish(navigation, 200);
    else if (answer === "endless document") this.#showDocument(navigation, 200);
    else if (answer === "download") this.#drop(navigation);
    else if ("statusCode" in answer) this.#finish(navigation, answer.statusCode);
    else if ("errorCode" in answer) this.#fail(navigation, answer.errorCode);
    else {
      const event = cancellable({ url: answer.redirectTo, isMainFrame: true });
      this.emit("will-redirect", event);
      if (event.defaultPrevented) {
        this.#drop(navigation);
      } else {
        navigation.url = answer.redirectTo;
        this.#proceed(navigation);
      }
    }
  }

  #finish(navigation: Navigation, statusCode: number): void {
    this.#showDocument(navigation, statusCode);
    this.#unfinished = null;
    this.emit("did-finish-load");
    if (this.#navigation) return;
    this.#stop();
    navigation.resolve?.();
  }

  #showDocument(navigation: Navigation, statusCode: number): void {
    // Chromium stores the zoom for each host or local file. This fake simply resets it when the address changes.
    if (navigation.url !== this.#url) this.zoomFactor = 1;
    this.#commit(navigation.url);
    this.#navigation = null;
    this.#unfinished = navigation;
    this.emit("did-navigate", {}, navigation.url, statusCode);
    this.emit("dom-ready");
  }

  #commit(url: string): void {
    if (url !== this.#history.at(-1)) this.#history.push(url);
    this.#url = url;
    this.mainFrame.url = url;
  }

  #fail(navigation: Navigation, errorCode: number): void {
    this.#reportFailure(navigation, errorCode);
    if (this.#navigation === navigation) this.#stop();
  }

  /** Ends a load without a document: its promise rejects, but no event reports a failure. */
  #drop(navigation: Navigation): void {
    if (this.#navigation !== navigation) return;
    this.#stop();
    navigation.reject?.(new Error(`ERR_FAILED (-2) loading '${navigation.url}'`));
  }

  #stop(): void {
    this.#navigation = null;
    if (this.#unfinished) return;
    this.#isLoading = false;
    this.emit("did-stop-loading");
  }

  #reportFailure({ reject, url }: Navigation, errorCode: number): void {
    const description = "ERR_CONNECTION_REFUSED";
    this.#commit(url);
    this.#unfinished = null;
    this.emit("did-fail-provisional-load", {}, errorCode, description, url, true);
    this.emit("did-fail-load", {}, errorCode, description, url, true);
    // An error page takes the document's place, and finishes like any other.
    this.emit("did-finish-load");
    reject?.(new Error(`${description} (${errorCode}) loading '${url.slice(0, 2048)}'`));
  }
}

export function cancellable<Fields extends object>(fields: Fields) {
  return {
    ...fields,
    defaultPrevented: false,
    preventDefault() {
      this.defaultPrevented = true;
    },
  };
}
