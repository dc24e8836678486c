import { createIpcScope } from "./bridge/ipc-main.ts";
import type { Browser, BrowserHost, LaunchOptions } from "./browser.ts";
import { type Chromium, launchChromium } from "./chromium/launch-chromium.ts";
import { type PageTargets, trackPageTargets } from "./chromium/page-targets.ts";
import { WebContents } from "./contents/web-contents.ts";
import { createEvent } from "./create-event.ts";
import { ClientRequest } from "./net/client-request.ts";
import { createProbePages } from "./net/probe-pages.ts";
import { createSessions } from "./session/sessions.ts";
import { createDesk, type MakeContents } from "./window/desk.ts";
import { pictureWindow } from "./window/picture.ts";
import { WebContentsView } from "./window/web-contents-view.ts";
import { Window } from "./window/window.ts";

export function createBrowser(host: BrowserHost): Browser {
  const launched = Promise.withResolvers<{ chromium: Chromium; targets: PageTargets }>();
  launched.promise.catch(() => {});
  const ipcMain = createIpcScope();
  const allContents = new Map<number, WebContents>();
  const sessions = createSessions({
    connection: launched.promise.then(({ chromium }) => chromium.connection),
    targets: launched.promise.then(({ targets }) => targets),
    onCreated: (session) => host.emitApp("session-created", session),
  });
  const desk = createDesk(host, makeContents);
  const probePages = createProbePages(launched.promise.then(({ targets }) => targets));
  let running: Chromium | null = null;
  let debuggingPort: Promise<number> | null = null;
  let lastContentsId = 0;
  let colorScheme: "dark" | "light" = "light";

  return {
    BrowserWindow: class BrowserWindow extends Window {
      constructor(options?: ConstructorParameters<typeof Window>[1]) {
        super(desk, options);
      }
      static fromWebContents = desk.windowOf;
      static getAllWindows = desk.windows;
      static getFocusedWindow = desk.focused;
    },
    WebContentsView: class extends WebContentsView {
      constructor({ webPreferences }: { webPreferences?: object } = {}) {
        super(makeContents(webPreferences, { width: 0, height: 0 }));
      }
    },
    ipcMain,
    net: { request: (options) => new ClientRequest(probePages, options) },
    session: sessions,
    webContents: {
      fromId: (id) => allContents.get(id),
      getAllWebContents: () => [...allContents.values()],
      getFocusedWebContents: desk.focusedContents,
    },
    launch,
    close: async () => running?.close(),
    closeAllWindows: async () => {
      for (const window of desk.windows()) if (!window.isDestroyed() && !(await window.requestClose())) return false;
      return true;
    },
    openDebuggingPort: async (port) => {
      await serveDebugging(port);
    },
    setColorScheme: (scheme) => {
      colorScheme = scheme;
      for (const contents of allContents.values()) contents.present({ colorScheme });
    },
    inspectorUrl: async (id) => {
      const contents = allContents.get(id);
      if (!contents) return null;
      debuggingPort ??= serveDebugging(0);
      const address = `127.0.0.1:${await debuggingPort}`;
      return `http://${address}/devtools/inspector.html?ws=${address}${await contents.inspectorPath()}`;
    },
    picture: async (id) => {
      const window = desk.windows().find((candidate) => candidate.id === id);
      if (!window) throw new Error(`No window ${id}.`);
      return pictureWindow(window);
    },
    input: {
      click: async (id, at, options) => {
        const contents = contentsOf(id);
        desk.focusContents(contents);
        await contents.input.click(at, options);
      },
      type: (id, text) => contentsOf(id).input.type(text),
      press: (id, keys) => contentsOf(id).input.press(keys),
      drop: (id, at, paths) => contentsOf(id).input.drop(at, paths),
      edit: (id, command) => contentsOf(id).editing.run(command),
    },
  };

  function contentsOf(id: number): WebContents {
    const contents = allContents.get(id);
    if (!contents) throw new Error(`No page ${id}.`);
    return contents;
  }

  async function launch(options: LaunchOptions): Promise<void> {
    const chromium = launchChromium(options);
    running = chromium;
    launched.resolve({ chromium, targets: trackPageTargets(chromium.connection) });
    if (options.debuggingPort) debuggingPort = serveDebugging(options.debuggingPort);
    await Promise.all([chromium.debuggingPort, debuggingPort]);
  }

  async function serveDebugging(port: number): Promise<number> {
    // Loaded late: the first window doesn't need it.
    const [{ chromium, targets }, { createDebuggingServer }] = await Promise.all([
      launched.promise,
      import("./chromium/debugging-server.ts"),
    ]);
    const server = createDebuggingServer({
      chromiumPort: chromium.debuggingPort,
      onWatch: (targetId, watches) => {
        const target = targets.get(targetId);
        if (target) target.watchers += watches ? 1 : -1;
      },
    });
    return server.listen(port);
  }

  function makeContents(preferences: Parameters<MakeContents>[0] = {}, size: Parameters<MakeContents>[1]): WebContents {
    const { partition } = preferences as { partition?: string };
    const session = partition ? sessions.fromPartition(partition) : sessions.defaultSession;
    const contents = new WebContents({
      id: ++lastContentsId,
      session,
      target: openTarget(session.browserContextId),
      preferences,
      size,
      ipcMain,
      clipboard: host.clipboard,
      createImage: host.createImage,
      focus: { of: (candidate) => desk.focusedContents() === candidate, take: desk.focusContents },
    });
    if (colorScheme !== "light") contents.present({ colorScheme });
    allContents.set(contents.id, contents);
    contents.once("destroyed", () => allContents.delete(contents.id));
    contents.on("did-start-navigation", ({ isMainFrame, isSameDocument, url }) => {
      if (isMainFrame && !isSameDocument) session.permissions.settle(contents, url);
    });
    contents.on("will-redirect", ({ url }) => session.permissions.settle(contents, url));
    host.emitApp("web-contents-created", createEvent(), contents);
    return contents;
  }

  async function openTarget(browserContextId: Promise<string | undefined>) {
    const { targets } = await launched.promise;
    const contextId = await browserContextId;
    return targets.open(contextId ? { browserContextId: contextId } : {});
  }
}
