import type { NetError } from "./net-errors.ts";

/** A load that the client asked for, and the promise that it got for it. */
export interface Load {
  readonly url: string;
  readonly settled: Promise<void>;
  isFor(url: string): boolean;
  finish(): void;
  fail(error: NetError): void;
}

export function createLoad(url: string): Load {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  // Callers who don't wait for a load hear of its failure by events.
  promise.catch(() => {});
  return {
    url,
    settled: promise,
    isFor: (other) => normalise(other) === normalise(url),
    finish: resolve,
    fail: ({ name, code }) =>
      reject(Object.assign(new Error(`${name} (${code}) loading '${url}'`), { code: name, errno: code, url })),
  };
}

function normalise(url: string): string {
  return URL.parse(url)?.href ?? url;
}
