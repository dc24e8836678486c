import type { LiveMessage, LiveNews } from "../create-stage.ts";
import type { LiveCalls } from "../live-calls.ts";

type Result<Name extends keyof LiveCalls> = Awaited<ReturnType<LiveCalls[Name]>>;

export interface Link {
  call<Name extends keyof LiveCalls>(name: Name, ...args: Parameters<LiveCalls[Name]>): Promise<Result<Name>>;
  /** Call it while connected, when the client has quit: the link then doesn't reconnect. */
  close(): void;
  /** Calls without a reply. */
  post<Name extends keyof LiveCalls>(name: Name, ...args: Parameters<LiveCalls[Name]>): void;
  noteDrawn(page: number): void;
}

interface LinkDeps {
  onOpen(): void;
  onNews(news: LiveNews): void;
  onPicture(page: number, picture: Blob): void;
  /** The connection is lost. The link reconnects by itself. */
  onLost(): void;
}

const RETRY_MS = 1_000;
/** The shell sends a message every three seconds, but on a slow connection it may wait behind a picture. */
const SILENCE_MS = 30_000;

/** Connects the page to the client, and reconnects when the connection is lost. */
export function openLink({ onOpen, onNews, onPicture, onLost }: LinkDeps): Link {
  const waiting = new Map<number, { resolve(result: never): void; reject(error: Error): void }>();
  let lastId = 0;
  /** The client's first message, by which the page recognises it after a reconnect. */
  let mark: unknown;
  let isOpen = false;
  let silence: ReturnType<typeof setTimeout>;
  let socket = connect();

  return {
    call: (name, ...args) =>
      new Promise((resolve, reject) => {
        waiting.set(++lastId, { resolve, reject });
        send({ id: lastId, call: name, args });
      }),
    close() {
      isOpen = false;
      clearTimeout(silence);
      socket.onclose = socket.onmessage = null;
    },
    post: (name, ...args) => send({ id: 0, call: name, args }),
    noteDrawn: (page) => send({ drawn: page }),
  };

  function send(message: LiveMessage): void {
    if (isOpen) socket.send(JSON.stringify(message));
  }

  function connect(): WebSocket {
    const next = new WebSocket(location.href.replace(/^http/, "ws").replace(/[?#].*$/, ""));
    next.binaryType = "arraybuffer";
    next.onopen = listen;
    next.onmessage = ({ data }) => {
      listen();
      if (!isOpen) greet(data);
      else if (typeof data === "string") receive(JSON.parse(data));
      else onPicture(new DataView(data).getUint32(0), new Blob([new Uint8Array(data, 4)]));
    };
    next.onclose = lose;
    return next;
  }

  /** If the client was killed, another user's program may have taken its port. That program doesn't know the mark. */
  function greet(news: unknown): void {
    mark ??= news;
    if (news !== mark) {
      lose();
      return;
    }
    isOpen = true;
    socket.send(String(mark));
    onOpen();
  }

  function listen(): void {
    clearTimeout(silence);
    // A connection that breaks somewhere on the way emits no event.
    silence = setTimeout(lose, SILENCE_MS);
  }

  function lose(): void {
    isOpen = false;
    clearTimeout(silence);
    socket.onclose = socket.onmessage = null;
    socket.close();
    for (const { reject } of waiting.values()) reject(new Error("The connection was lost."));
    waiting.clear();
    onLost();
    setTimeout(() => {
      socket = connect();
    }, RETRY_MS);
  }

  function receive(news: LiveNews): void {
    if (!("id" in news)) {
      onNews(news);
      return;
    }
    const call = waiting.get(news.id);
    waiting.delete(news.id);
    if ("error" in news) call?.reject(new Error(news.error));
    else call?.resolve(news.result as never);
  }
}
