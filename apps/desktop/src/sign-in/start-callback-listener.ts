import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { closeHttpServer } from "@orvane/forgebay-core/close-http-server";
import { isPageVisit } from "@orvane/forgebay-core/is-page-visit";

export interface CallbackVisit {
  request: IncomingMessage;
  /** Null unless a person's browser comes to the very address that the sign-in waits at. */
  url: URL | null;
  /** The sign-in has its outcome, or another visit is about to bring it. */
  isLate: boolean;
}

export interface CallbackAnswer<Result> {
  status: number;
  headers?: Readonly<Record<string, string>>;
  body: string;
  /** Absent while the sign-in goes on waiting. */
  outcome?: Result | Error;
}

export interface CallbackListenerOptions<Result> {
  /** Never fails. An answer that takes its time belongs to the visit that brings the outcome. */
  answer(visit: CallbackVisit): CallbackAnswer<Result> | Promise<CallbackAnswer<Result>>;
  host?: string;
  /** The port is free again. */
  onClosed?(): void;
  /** Gives what ends the wait. Without it, a connection that can't be accepted is its browser's loss alone. */
  onError?(cause: Error): Error;
  path: string;
  /** The system chooses one by default. */
  port?: number;
  /** From the start until a browser brings the outcome. */
  timeLimit?: { ms: number; createError(): Error };
}

export interface CallbackListener<Result> {
  redirectUri: string;
  /** The first outcome. A browser that brought it has its page by then. */
  outcome: Promise<Result>;
  /** For an outcome that comes without a browser. */
  settle(outcome: Result | Error): void;
  /** Ends the wait with this error, unless a browser is bringing the outcome: that gets its page before the port closes. */
  close(reason?: Error): Promise<void>;
}

/** Where a browser comes back to at the end of a sign-in: a port of this computer, which any website can reach, too. */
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
  // It may fail before anyone waits for it.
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
    // The person may close the tab long before there is an answer.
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

/** What the browser brings, which may be back before the system says that it is open. Fails when none opens. */
export function untilBrowserReturns<Result>(outcome: Promise<Result>, opening: Promise<unknown>): Promise<Result> {
  return Promise.race([outcome, opening.then(() => outcome)]);
}
