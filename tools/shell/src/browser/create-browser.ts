/*
 * Builds the shell's browser around one Chromium process, which starts only when `launch` is
 * called. Whatever needs Chromium waits for the `launched` promise, so sessions, windows and pages
 * can be created earlier and connect once it resolves. Client windows belong to `desk` and their
 * pages to `allContents`, where the functions that take a page's id look them up. The personal
 * browser keeps its pages apart, but they come from the same `createContents` and share its id
 * counter and colour scheme.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { createIpcScope } from "./bridge/ipc-main.ts";
import type { Browser, LaunchOptions } from "./browser.ts";
import type { BrowserHost } from "./browser-host.ts";
import { type Chromium, launchChromium } from "./chromium/launch-chromium.ts";
import { type PageTargets, trackPageTargets } from "./chromium/page-targets.ts";
import { lendPasskeys } from "./contents/lend-passkeys.ts";
import { WebContents, type WebContentsOptions } from "./contents/web-contents.ts";
import { createEvent } from "./create-event.ts";
import { CLOCK_GAP_MS, pressTime } from "./input/page-input.ts";
import { ClientRequest } from "./net/client-request.ts";
import { createFetchOverPages } from "./net/fetch-over-pages.ts";
import { createProbePages } from "./net/probe-pages.ts";
import { createPersonalBrowser } from "./personal-browser.ts";
import type { Session } from "./session/session.ts";
import { createSessions } from "./session/sessions.ts";
import { createDesk, type Desk } from "./window/desk.ts";
import { pictureWindow } from "./window/picture.ts";
import { WebContentsView } from "./window/web-contents-view.ts";
import { type MakeContents, Window } from "./window/window.ts";

export function createBrowser(host: BrowserHost): Browser {
  const launched = Promise.withResolvers<{ chromium: Chromium; targets: PageTargets }>();
  launched.promise.catch(() => {});
  const pageTargets = launched.promise.then(({ targets }) => targets);
  const ipcMain = createIpcScope();
  const allContents = new Map<number, WebContents>();
  const sessions = createSessions({
    connection: launched.promise.then(({ chromium }) => chromium.connection),
    targets: pageTargets,
    onCreated: (session) => host.emitApp("session-created", session),
    zoomFactors: host.zoomFactors,
  });
  const desk = createDesk(
    {
      ...host,
      // When a client window gets the focus, the personal browser gives it up before the host
      // hears of the event. `personal` is declared further down, so no window may get the focus
      // before `createBrowser` has set it.
      emitApp: (event, ...args) => {
        if (event === "browser-window-focus") personal.blur();
        host.emitApp(event, ...args);
      },
    },
    makeContents,
  );
  const personal = createPersonalBrowser({
    ...host,
    createSession: sessions.createPersonal,
    // These pages have their own `ipcMain`, so the client's listeners get nothing from them.
    createPage: (personalDesk, session, size) =>
      createContents(personalDesk, { session, size, preferences: {}, ipcMain: createIpcScope() }),
    // The counterpart of the blur above: a client window doesn't keep the focus once a personal
    // window has it.
    onFocus: () => {
      const focused = desk.focused();
      if (focused) desk.blur(focused);
    },
    focusClient: desk.focusLastUsed,
  });
  const probePages = createProbePages(pageTargets);
  let running: Chromium | null = null;
  let debuggingPort: Promise<number> | null = null;
  let allowsDebuggers = false;
  let lastContentsId = 0;
  let colorScheme: "dark" | "light" = "light";

  return {
    BrowserWindow: class BrowserWindow extends Window {
      constructor(options?: ConstructorParameters<typeof Window>[1]) {
        super(desk, options);
      }
      static fromId = (id: number) => desk.windows().find((window) => window.id === id) ?? null;
      static fromWebContents = desk.windowOf;
      static getAllWindows = desk.windows;
      static getFocusedWindow = desk.focused;
    },
    WebContentsView: class extends WebContentsView {
      /**
       * The page is made before the view itself, so "web-contents-created" is emitted while this
       * constructor still runs.
       */
      constructor({ webPreferences }: { webPreferences?: object } = {}) {
        super(makeContents(webPreferences, { width: 0, height: 0 }));
      }
    },
    ipcMain,
    net: {
      fetch: createFetchOverPages(pageTargets, probePages),
      request: (options) => new ClientRequest(probePages, options),
    },
    session: sessions,
    webContents: {
      fromId: (id) => allContents.get(id),
      getAllWebContents: () => [...allContents.values()],
      getFocusedWebContents: desk.focusedContents,
    },
    launch,
    close: async () => running?.close(),
    closeAllWindows: async () => {
      // Asks one window at a time and stops at the first that stays open, so the windows after it
      // aren't asked. A window may be destroyed while an earlier one is closing, hence the check
      // just before each request.
      for (const window of desk.windows()) if (!window.isDestroyed() && !(await window.requestClose())) return false;
      return true;
    },
    openDebuggingPort: async (port) => {
      await serveDebugging(port);
    },
    setColorScheme: (scheme) => {
      // Kept for pages that are created later: `createContents` reads it.
      colorScheme = scheme;
      const personalPages = personal.windows().map(({ webContents }) => webContents);
      // Personal pages aren't in `allContents`, so they are added here.
      for (const contents of [...allContents.values(), ...personalPages]) contents.present({ colorScheme });
    },
    inspectorUrl: async (id) => {
      const contents = allContents.get(id);
      if (!contents) return null;
      // Stores the promise, not the port, so that calls which come while the server starts share
      // it. A port given at launch has already set this.
      debuggingPort ??= serveDebugging(0);
      const address = `127.0.0.1:${await debuggingPort}`;
      return `http://${address}/devtools/inspector.html?ws=${address}${await contents.inspectorPath()}`;
    },
    picture: async (id) => {
      const window = desk.windows().find((candidate) => candidate.id === id);
      if (!window) throw new Error(`No window ${id}.`);
      return pictureWindow(window);
    },
    personal,
    input: {
      click: async (id, at, options) => {
        const contents = contentsOf(id);
        // Taken before the focus moves, because the page must see the press as the earlier of the
        // two. Chromium's clock may be 50 ms ahead: a press at 1000 ms could then count as 1050
        // ms, and a focus at 1010 ms would seem to come first. The wait rules that out, and is
        // skipped if the page already has the focus.
        const timestamp = pressTime();
        if (desk.focusedContents() !== contents) await sleep(CLOCK_GAP_MS);
        desk.focusContents(contents);
        await contents.input.click(at, { timestamp, ...options });
      },
      type: (id, text) => contentsOf(id).input.type(text),
      press: (id, keys) => contentsOf(id).input.press(keys),
      drop: (id, at, paths) => contentsOf(id).input.drop(at, paths),
      edit: (id, command) => contentsOf(id).editing.run(command),
    },
  };

  // Knows only the client's pages. The id of a personal page throws like an unknown one.
  function contentsOf(id: number): WebContents {
    const contents = allContents.get(id);
    if (!contents) throw new Error(`No page ${id}.`);
    return contents;
  }

  async function launch(options: LaunchOptions): Promise<void> {
    const chromium = launchChromium(options, host.browserLost);
    running = chromium;
    // Resolves before Chromium has answered anything, so pages that were created early start to
    // open now.
    launched.resolve({ chromium, targets: trackPageTargets(chromium.connection) });
    // Must be set before the next line, since `serveDebugging` checks it at once.
    allowsDebuggers = options.allowDebuggers ?? false;
    if (options.debuggingPort) debuggingPort = serveDebugging(options.debuggingPort);
    // If Chromium doesn't start, only the error of `debuggingPort` has the reason.
    await chromium.connection.send("Browser.getVersion").catch(() => chromium.debuggingPort);
    // Makes the launch fail if the requested port can't be served. Without a request this is null
    // and nothing is waited for.
    await debuggingPort;
  }

  async function serveDebugging(port: number): Promise<number> {
    // Checked before the wait for Chromium, so a call that comes before `launch` is refused and
    // doesn't hang.
    if (!allowsDebuggers) throw new Error("Debuggers reach this run only with DESKTOP_CDP_PORT in its environment.");
    // Loaded late: the first window doesn't need it.
    const [{ chromium, targets }, { createDebuggingServer }] = await Promise.all([
      launched.promise,
      import("./chromium/debugging-server.ts"),
    ]);
    const server = createDebuggingServer({
      chromiumPort: chromium.debuggingPort,
      // Keeps a count instead of a flag, because several debuggers may watch one page: two make it
      // 2, and when one leaves, 1 remains. The target may be gone by then.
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
    const contents = createContents(desk, { session, size, preferences, ipcMain });
    // Registered before "web-contents-created" is emitted, so a listener can already find the page
    // by its id.
    allContents.set(contents.id, contents);
    contents.once("destroyed", () => allContents.delete(contents.id));
    let hasPasskeys = false;
    contents.on("did-start-navigation", ({ isMainFrame, isSameDocument, url }) => {
      // Frames and moves within a document leave the main document in place, so they settle no
      // permissions and lend no passkeys.
      if (!isMainFrame || isSameDocument) return;
      session.permissions.settle(contents, url);
      if (hasPasskeys || !url.startsWith("https:")) return;
      // Set before the call, so a navigation that starts meanwhile doesn't lend a second time. A
      // page that goes from http to https and on to another https address gets its passkeys at the
      // second step only.
      hasPasskeys = true;
      // Ignores failures: the page may close at any moment.
      lendPasskeys(contents.channel, host.passkeys).catch(() => {});
    });
    // A redirect changes the address after "did-start-navigation" was handled, so the permissions
    // are settled again for the new one.
    contents.on("will-redirect", ({ url }) => session.permissions.settle(contents, url));
    host.emitApp("web-contents-created", createEvent(), contents);
    return contents;
  }

  function createContents(
    { focusedContents, focusContents }: Desk,
    options: Pick<WebContentsOptions, "ipcMain" | "preferences" | "size"> & { session: Session },
  ): WebContents {
    // `openTarget` isn't awaited: the caller gets its page at once, even before the launch, and
    // the target follows as a promise. Ids start at 1 and aren't used again.
    const contents = new WebContents({
      ...options,
      id: ++lastContentsId,
      target: openTarget(options.session.openContext()),
      clipboard: host.clipboard,
      createImage: host.createImage,
      onKeysLeft: host.takeKeys,
      focus: { of: (candidate) => focusedContents() === candidate, take: focusContents },
    });
    if (colorScheme !== "light") contents.present({ colorScheme });
    return contents;
  }

  async function openTarget(browserContextId: Promise<string | undefined>) {
    const { targets } = await launched.promise;
    const contextId = await browserContextId;
    return targets.open(contextId ? { browserContextId: contextId } : {});
  }
}
