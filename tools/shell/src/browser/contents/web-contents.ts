import { EventEmitter } from "node:events";
import { readFileSync } from "node:fs";
import { pathToFileURL } from "node:url";
import type { Rectangle } from "../../../../../apps/desktop/src/platform/events.ts";
import type { PlatformImage } from "../../../../../apps/desktop/src/platform/images.ts";
import type { PlatformWebContents, WebPreferences } from "../../../../../apps/desktop/src/platform/web-contents.ts";
import { createIpcScope, type IpcScope } from "../bridge/ipc-main.ts";
import { createPageBridge, type PageBridge } from "../bridge/page-bridge.ts";
import { createPageChannel, type PageChannel } from "../chromium/page-channel.ts";
import type { PageTarget } from "../chromium/page-targets.ts";
import type { Session } from "../session/session.ts";
import type { Frame } from "./frames.ts";
import { interceptRequests } from "./intercept-requests.ts";
import { createNavigation, type Navigation } from "./navigation.ts";

export interface WebContentsOptions {
  id: number;
  session: Session;
  target: Promise<PageTarget>;
  preferences: WebPreferences;
  size: { width: number; height: number };
  ipcMain: IpcScope;
}

export class WebContents extends EventEmitter implements PlatformWebContents {
  readonly id: number;
  readonly session: Session;
  readonly ipc: IpcScope = createIpcScope();
  zoomFactor = 1;
  readonly #channel: PageChannel;
  readonly #navigation: Navigation;
  readonly #bridge: PageBridge;
  readonly #target: Promise<PageTarget>;
  #destroyed = false;
  #windowOpenHandler: (details: { url: string }) => unknown = () => {};

  constructor({ id, session, target, preferences, size, ipcMain }: WebContentsOptions) {
    super();
    this.setMaxListeners(0);
    this.id = id;
    this.session = session;
    this.#target = target;
    const channel = createPageChannel(target);
    this.#channel = channel;
    this.#navigation = createNavigation({
      target,
      channel,
      emit: (event, ...args) => this.emit(event, ...args),
      onCommit: () => {},
    });
    channel.post("Page.enable");
    channel.post("Runtime.enable");
    interceptRequests(channel, this.#navigation, session.webRequest);
    this.#bridge = createPageBridge({
      channel,
      sender: this,
      frame: this.#navigation.frame,
      scopes: [this.ipc, ipcMain],
      preload: preferences.preload ? readFileSync(preferences.preload, "utf8") : null,
      argv: preferences.additionalArguments ?? [],
      onOpenWindow: (url) => this.#windowOpenHandler({ url }),
    });
    channel.on("Page.windowOpen", ({ url }) => this.#windowOpenHandler({ url }));
    channel.post("Emulation.setDeviceMetricsOverride", { ...size, deviceScaleFactor: 1, mobile: false });
  }

  get mainFrame(): Frame {
    return this.#navigation.mainFrame();
  }

  loadURL(url: string): Promise<void> {
    return this.#navigation.load(url);
  }

  loadFile(
    path: string,
    { query = {}, hash = "" }: { query?: Record<string, string>; hash?: string } = {},
  ): Promise<void> {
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
    return false;
  }

  focus(): void {}

  reload(): void {
    this.#navigation.reload({ ignoreCache: false });
  }

  reloadIgnoringCache(): void {
    this.#navigation.reload({ ignoreCache: true });
  }

  close(): void {
    this.destroy();
  }

  destroy(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.#target.then(
      (target) => target.close(),
      () => {},
    );
    this.emit("destroyed");
  }

  send(channel: string, ...args: unknown[]): void {
    this.#bridge.send(channel, args);
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    if (this.#navigation.isLoading()) await new Promise<void>((resolve) => this.once("did-stop-loading", resolve));
    const { result, exceptionDetails } = await this.#channel.send("Runtime.evaluate", {
      expression: code,
      awaitPromise: true,
      returnByValue: true,
      userGesture,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  capturePage(_rect?: Rectangle): Promise<PlatformImage> {
    throw new Error("not yet");
  }

  openDevTools(): void {}

  setWindowOpenHandler(handler: (details: { url: string }) => { action: "deny" }): void {
    this.#windowOpenHandler = handler;
  }

  findInPage(): number {
    return 0;
  }
  stopFindInPage(): void {}
  copyImageAt(): void {}
  paste(): void {}
  replaceMisspelling(): void {}
}
