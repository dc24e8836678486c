import type { WebSocket } from "ws";
import type { ClipboardContent } from "../browser/browser-host.ts";
import type { WebContents } from "../browser/contents/web-contents.ts";
import type { Window } from "../browser/window/window.ts";
import type { Controls } from "../control/create-controls.ts";
import { answer, type ControlReply, type ControlRequest } from "../control/serve-controls.ts";
import type { Outside } from "../electron.ts";
import { createWindowArranger } from "./arrange-windows.ts";
import type { PopupField } from "./beside-page.ts";
import type { GivenFiles } from "./given-files.ts";
import { createLiveCalls, type Viewport } from "./live-calls.ts";
import type { Spectator } from "./page-cast.ts";
import { pagesOf, readScene, type Scene } from "./scene.ts";
import { stackWindows } from "./stack-windows.ts";
import { createWatchedPage, type WatchedPage } from "./watched-page.ts";

/**
 * The client's messages to the live page, except the first, which is the secret `mark`. Pictures come as binary
 * messages: the page's id in four bytes, then a PNG.
 */
export type LiveNews =
  | { scene: Scene; run: number }
  | { popup: PopupField; page: number }
  | { copied: { text?: string; png?: string } }
  | { ended: "quit" | "restart" }
  /** Only shows that the connection still works. */
  | { beat: true }
  | ControlReply;

/** What the live page sends: calls, and the id of each page whose picture it drew. Calls with id 0 get no reply. */
export type LiveMessage = ControlRequest | { drawn: number };

export interface Stage {
  enter(socket: WebSocket): void;
  /** Tells everyone that the client has ended. */
  close(): void;
}

interface StageDeps {
  /** A secret by which the client and its live pages recognise each other. */
  mark: string;
  givenFiles: GivenFiles;
}

interface Visitor {
  socket: WebSocket;
  seats: Map<WebContents, Spectator>;
  /** Pings since the visitor's last pong. */
  unanswered: number;
  /** Whether the visitor's page has sent the secret `mark` back. Until then, its messages are ignored. */
  isPresent: boolean;
  /** Missing until the visitor's page has sent its size. */
  viewport?: Viewport;
}

/** Some changes of what the client shows emit no event, so it is polled. A look takes a tenth of a millisecond. */
const LOOK_MS = 30;
const BEAT_MS = 3_000;
/** Unanswered pings that end a connection. So many, since a large transfer, such as a dropped file, delays pongs. */
const PATIENT_BEATS = 20;

/** Shows the client to everyone who has the live page open, and carries out what they do there. */
export function createStage(outside: Outside, controls: Controls, { mark, givenFiles }: StageDeps): Stage {
  const { app, browser, clipboard, dialogs, screens, systemShell } = outside;
  const visitors = new Set<Visitor>();
  const watched = new WeakMap<WebContents, WatchedPage>();
  const arrange = createWindowArranger();
  let stack: Window[] = [];
  let density = 1;
  let shown = "";
  let copied: ClipboardContent = clipboard.read();
  let looking: NodeJS.Timeout | undefined;
  let beating: NodeJS.Timeout | undefined;

  const calls = createLiveCalls({
    outside,
    controls,
    givenFiles,
    windows: shownWindows,
    watched: (id) => {
      const found = shownWindows()
        .flatMap(pagesOf)
        .find(({ page }) => page.id === id);
      if (!found) throw new Error(`No page ${id} is shown.`);
      return watch(found.page);
    },
    onViewport: setViewport,
    onClipboard: (content) => {
      clipboard.write(content);
      copied = clipboard.read();
    },
  });

  return {
    enter(socket) {
      const visitor: Visitor = { socket, seats: new Map(), unanswered: 0, isPresent: false };
      socket.send(mark);
      visitors.add(visitor);
      socket.on("message", (data) => void receive(visitor, String(data)));
      socket.on("pong", () => {
        visitor.unanswered = 0;
      });
      socket.on("error", () => socket.terminate());
      socket.on("close", () => {
        visitors.delete(visitor);
        for (const [page, spectator] of visitor.seats) watch(page).leave(spectator);
        const { viewport } = [...visitors].at(-1) ?? {};
        if (viewport) setViewport(viewport);
        if (visitors.size === 0) rest();
      });
      shown = "";
      systemShell.onLink = (url) => browser.personal.open(url);
      looking ??= setInterval(look, LOOK_MS).unref();
      beating ??= setInterval(beat, BEAT_MS).unref();
    },
    close() {
      tellAll({ ended: app.isRestarting() ? "restart" : "quit" });
      for (const { socket } of visitors) socket.close();
      rest();
    },
  };

  function rest(): void {
    clearInterval(looking);
    clearInterval(beating);
    looking = beating = undefined;
    // Stops opening links in windows, which nobody would see.
    systemShell.onLink = () => {};
  }

  async function receive(visitor: Visitor, text: string): Promise<void> {
    if (!visitor.isPresent) {
      // Checks the secret: another user who sends something and disconnects at once may get past the admission check.
      visitor.isPresent = text === mark;
      return;
    }
    const message = parseMessage(text);
    if (!message) return visitor.socket.terminate();
    if ("drawn" in message) {
      for (const [page, spectator] of visitor.seats) if (page.id === message.drawn) watch(page).noteDrawn(spectator);
      return;
    }
    if (message.call === "setViewport") visitor.viewport = message.args[0] as Viewport;
    const reply = await answer(calls, message);
    if (message.id !== 0) tell(visitor, reply);
  }

  function shownWindows(): Window[] {
    return stack.filter((window) => !window.isDestroyed());
  }

  function allWindows(): Window[] {
    return [...(browser.BrowserWindow.getAllWindows() as Window[]), ...browser.personal.windows()];
  }

  function look(): void {
    const earlier = stack;
    stack = stackWindows(allWindows(), stack);
    const { workArea } = screens.screen.getPrimaryDisplay();
    const newcomers = stack.filter((window) => !earlier.includes(window));
    arrange(newcomers, workArea, workArea);
    const scene = JSON.stringify({ scene: readScene(outside, stack), run: process.pid } satisfies LiveNews);
    if (scene !== shown) for (const { socket } of visitors) socket.send(scene);
    shown = scene;
    for (const visitor of visitors) seat(visitor);
    const content = clipboard.read();
    if (content === copied) return;
    copied = content;
    tellAll({ copied: { ...content, png: content.png?.toString("base64") } });
  }

  /** Shows a visitor the pages that can be seen now, and no others. */
  function seat({ socket, seats }: Visitor): void {
    const pages = new Set(
      stack
        .filter((window) => !window.isMinimized())
        .flatMap(pagesOf)
        .map(({ page }) => page),
    );
    for (const [page, spectator] of seats) {
      if (pages.has(page)) continue;
      watch(page).leave(spectator);
      seats.delete(page);
    }
    for (const page of pages) {
      if (seats.has(page)) continue;
      const head = Buffer.alloc(4);
      head.writeUInt32BE(page.id);
      const spectator: Spectator = { show: (picture) => socket.send(Buffer.concat([head, picture])) };
      seats.set(page, spectator);
      watch(page).join(spectator);
    }
  }

  function watch(page: WebContents): WatchedPage {
    const known = watched.get(page);
    if (known) return known;
    const onPopup = (popup: PopupField) => tellAll({ popup, page: page.id });
    const made = createWatchedPage({ page, density: () => density, onPopup, pickFiles });
    watched.set(page, made);
    return made;
  }

  async function pickFiles(several: boolean): Promise<string[]> {
    const properties = ["openFile" as const, ...(several ? ["multiSelections" as const] : [])];
    return (await dialogs.dialog.showOpenDialog({ properties })).filePaths;
  }

  /** Gives the client's screen the size of the visitor's page. */
  function setViewport(viewport: Viewport): void {
    const { width, height, titleBar } = viewport;
    // A tab that nobody sees may have no size.
    if (!(width > 0 && height > titleBar)) return;
    const workArea = { x: 0, y: titleBar, width, height: height - titleBar };
    const before = screens.screen.getPrimaryDisplay().workArea;
    screens.setDisplays([{ id: 1, bounds: { x: 0, y: 0, width, height }, workArea }]);
    density = Math.min(viewport.density, 2);
    arrange(allWindows(), before, workArea);
    for (const { page } of shownWindows().flatMap(pagesOf)) watch(page).sharpen();
  }

  function beat(): void {
    tellAll({ beat: true });
    for (const visitor of visitors) {
      if (++visitor.unanswered > PATIENT_BEATS) visitor.socket.terminate();
      visitor.socket.ping();
    }
  }

  function tellAll(news: LiveNews): void {
    for (const visitor of visitors) tell(visitor, news);
  }

  function tell({ socket }: Visitor, news: LiveNews): void {
    socket.send(JSON.stringify(news));
  }
}

function parseMessage(text: string): LiveMessage | null {
  try {
    const message = JSON.parse(text);
    return typeof message?.drawn === "number" || Array.isArray(message?.args) ? message : null;
  } catch {
    return null;
  }
}
