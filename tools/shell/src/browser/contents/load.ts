import type { NetError } from "./net-errors.ts";

/** A load that the client asked for, and the promise that it got for it. */
export interface Load {
  readonly url: string;
  readonly settled: Promise<void>;
  /** Whether `Page.navigate` began the load: its response says whether the load failed. A reload's doesn't. */
  readonly isCommanded: boolean;
  isFor(url: string): boolean;
  finish(): void;
  fail(error: NetError): void;
}

export function createLoad(url: string, isCommanded: boolean): Load {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  // Prevents an unhandled rejection: callers that don't await a load learn of its failure from events.
  promise.catch(() => {});
  return {
    url,
    settled: promise,
    isCommanded,
    isFor: (other) => normalise(other) === normalise(url),
    finish: resolve,
    fail: ({ name, code }) =>
      reject(Object.assign(new Error(`${name} (${code}) loading '${url}'`), { code: name, errno: code, url })),
  };
}

function normalise(url: string): string {
  return URL.parse(url)?.href ?? url;
}
