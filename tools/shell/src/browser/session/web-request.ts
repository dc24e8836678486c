/*
 * Keeps the client's hooks for one session: at most one listener before a request, one before its
 * headers are sent, and one handler for each scheme. `patterns` lists the addresses for which
 * requests have to be paused, and `onChange` tells subscribers when that list may have changed.
 * For a paused request, `answer` gives the client's own response if its scheme has a handler,
 * while `run` puts the request through the two listeners. Neither calls the other, so the choice
 * between them lies with the caller.
 */
import type { PlatformProtocol, PlatformWebRequest } from "../../../../../apps/desktop/src/platform/session.ts";
import type { Protocol } from "../chromium/protocol.ts";

type BeforeRequest = NonNullable<Parameters<PlatformWebRequest["onBeforeRequest"]>[1]>;
type BeforeSendHeaders = NonNullable<Parameters<PlatformWebRequest["onBeforeSendHeaders"]>[1]>;

/**
 * Keeps the patterns twice: as given, for Chromium in `patterns`, and compiled, for `run`, which
 * checks the address itself.
 */
interface Hook<Listener> {
  urls: string[];
  matches(url: string): boolean;
  listener: Listener;
}

type SchemeHandler = Parameters<PlatformProtocol["handle"]>[1];
type HeadersAnswer = Parameters<Parameters<BeforeSendHeaders>[1]>[0];

export interface RequestHooks extends PlatformWebRequest {
  /** Has the client answer every request of the scheme itself, so that none leaves the computer; null ends that. */
  handleScheme(scheme: string, handler: SchemeHandler | null): void;
  patterns(): Protocol.Fetch.RequestPattern[];
  /** The client's own answer; null when the request goes to the network. */
  answer(request: Protocol.Network.Request): Promise<Response> | null;
  run(request: { url: string; method: string; headers: Record<string, string> }): Promise<HeadersAnswer>;
  /** Returns a function that unsubscribes. */
  onChange(listener: () => void): () => void;
}

/** The client's hooks on the requests of a session's pages. */
export function createRequestHooks(): RequestHooks {
  const listeners = new Set<() => void>();
  const schemes = new Map<string, SchemeHandler>();
  let beforeRequest: Hook<BeforeRequest> | null = null;
  let beforeSendHeaders: Hook<BeforeSendHeaders> | null = null;

  return {
    onBeforeRequest: ({ urls }, listener) => {
      // A null listener removes the hook; a new one replaces the last.
      beforeRequest = listener && createHook(urls, listener);
      announce();
    },
    onBeforeSendHeaders: ({ urls }, listener) => {
      beforeSendHeaders = listener && createHook(urls, listener);
      announce();
    },
    handleScheme: (scheme, handler) => {
      // Throws if a scheme that has a handler gets another, or if one without a handler is to lose
      // it.
      if (schemes.has(scheme) === (handler !== null))
        throw new Error(`Failed to change who answers ${scheme}: requests.`);
      if (handler) schemes.set(scheme, handler);
      else schemes.delete(scheme);
      announce();
    },
    patterns: () =>
      [
        ...(beforeRequest?.urls ?? []),
        ...(beforeSendHeaders?.urls ?? []),
        ...[...schemes.keys()].map((scheme) => `${scheme}:*`),
      ].map((urlPattern) => ({ urlPattern, requestStage: "Request" })),
    answer: ({ url, method, headers, postData }) => {
      // A URL's protocol ends in a colon, which the map's keys lack: "https:" becomes "https".
      const handler = schemes.get(new URL(url).protocol.slice(0, -1));
      // Being async, it turns an exception from the handler or from `Request` into a rejected
      // promise.
      const ask = async (answer: SchemeHandler) =>
        answer(new Request(url, { method, headers, body: postData ?? null }));
      return handler ? ask(handler) : null;
    },
    // Asks the two listeners in turn, and waits for as long as a listener doesn't call back. A
    // cancel by the first ends the run, so the second never hears of that request.
    run: async ({ url, method, headers }) => {
      if (beforeRequest?.matches(url)) {
        const { listener } = beforeRequest;
        const { cancel } = await new Promise<{ cancel?: boolean }>((resolve) =>
          listener({ url, method }, (response) => resolve(response ?? {})),
        );
        if (cancel) return { cancel };
      }
      // Without `requestHeaders` in the answer, the caller keeps the request's own headers, as the
      // socket proxy does.
      if (!beforeSendHeaders?.matches(url)) return { cancel: false };
      const { listener } = beforeSendHeaders;
      // The listener gets a copy of the headers, so changes it makes to them count only if it
      // passes them to the callback.
      return new Promise((resolve) =>
        listener({ url, method, requestHeaders: { ...headers } }, (response) => resolve(response ?? {})),
      );
    },
    onChange: (listener) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };

  function announce(): void {
    for (const listener of listeners) listener();
  }
}

function createHook<Listener>(urls: string[], listener: Listener): Hook<Listener> {
  const patterns = urls.map(
    (url) => new RegExp(`^${url.replace(/[.+?^${}()|[\]\\]/g, "\\$&").replaceAll("*", ".*")}$`),
  );
  return { urls, listener, matches: (url) => patterns.some((pattern) => pattern.test(url)) };
}
