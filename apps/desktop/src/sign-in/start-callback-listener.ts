import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { closeHttpServer } from "@orvane/forgebay-core/close-http-server";
import { isPageVisit } from "@orvane/forgebay-core/is-page-visit";

export interface CallbackVisit {
  request: IncomingMessage;
  /** The URL that was opened; null unless a person's browser opens exactly the callback's address. */
  url: URL | null;
  /** The sign-in has its outcome, or another visit is about to bring it. */
  isLate: boolean;
}

export interface CallbackAnswer<Result> {
  status: number;
  headers?: Readonly<Record<string, string>>;
  body: string;
  /** The sign-in's outcome, if the visit brings it. Without it, the sign-in goes on waiting. */
  outcome?: Result | Error;
}

export interface CallbackListenerOptions<Result> {
  /** Answers each visit. Must not fail, and may return a promise only for a visit that brings the outcome. */
  answer(visit: CallbackVisit): CallbackAnswer<Result> | Promise<CallbackAnswer<Result>>;
  host?: string;
  /** Called once the port is free again. */
  onClosed?(): void;
  /** Turns a server error into the error that ends the wait. Without it, such an error only affects its connection. */
  onError?(cause: Error): Error;
  path: string;
  /** The system chooses one by default. */
  port?: number;
  /** Limits the time from the start until a browser brings the outcome. */
  timeLimit?: { ms: number; createError(): Error };
}

export interface CallbackListener<Result> {
  redirectUri: string;
  /** The first outcome. If a browser brings it, settles only once that browser has received its answer. */
  outcome: Promise<Result>;
  /** Ends the wait with an outcome that comes without a browser. */
  settle(outcome: Result | Error): void;
  /** Ends the wait with this error, or with the outcome that a browser is just bringing. Afterwards, frees the port. */
  close(reason?: Error): Promise<void>;
}

/** Listens on a local port for the browser's return at the end of a sign-in. Any website can reach that port, too. */
export async function startCallbackListener<Result>({
  answer,
  host = "127.0.0.1",
  onClosed,
  onError,
  path,
  port = 0,
  timeLimit,
}: CallbackListenerOptions<Result>): Promise<CallbackListener<Result>> {
  const wait = Promise.withResolvers<Result>();
  // Prevents an unhandled rejection: the sign-in may fail before anyone awaits this promise.
  wait.promise.catch(() => {});
  let isDecided = false;
  let closed: Promise<void> | undefined;

  const server = createServer((request, response) => void serve(request, response)).listen(port, host);
  await once(server, "listening");
  server.on("error", (cause) => onError && close(onError(cause)));
  const timer = timeLimit && setTimeout(() => close(timeLimit.createError()), timeLimit.ms).unref();
  const redirectUri = `http://${host}:${(server.address() as AddressInfo).port}${path}`;
  return { redirectUri, outcome: wait.promise, settle, close };

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Listens from the start: the person may close the tab long before there is an answer.
    const hasPage = new Promise((resolve) => response.once("close", resolve));
    const url = URL.parse(request.url ?? "", `http://${request.headers.host || host}`);
    const isCallback = url?.pathname === path && isPageVisit(request);
    const isLate = isDecided;
    const answering = answer({ isLate, request, url: isCallback ? url : null });
    isDecided ||= answering instanceof Promise || answering.outcome !== undefined;
    const { body, headers = {}, outcome, status } = await answering;
    response.sendDate = false;
    response.statusCode = status;
    response.setHeaders(new Map(Object.entries(headers))).end(body);
    await hasPage;
    if (!isLate && outcome !== undefined) conclude(outcome);
  }

  function settle(outcome: Result | Error): void {
    if (isDecided) return;
    isDecided = true;
    conclude(outcome);
  }

  function conclude(outcome: Result | Error): void {
    clearTimeout(timer);
    if (outcome instanceof Error) wait.reject(outcome);
    else wait.resolve(outcome);
  }

  function close(reason = new Error("The sign-in has ended.")): Promise<void> {
    settle(reason);
    closed ??= free();
    return closed;
  }

  async function free(): Promise<void> {
    await wait.promise.catch(() => {});
    await closeHttpServer(server);
    onClosed?.();
  }
}

/** The outcome, which can arrive before the system reports that the browser is open. Fails if no browser opens. */
export function untilBrowserReturns<Result>(outcome: Promise<Result>, opening: Promise<unknown>): Promise<Result> {
  return Promise.race([outcome, opening.then(() => outcome)]);
}
