import type { FetchLike } from "@modelcontextprotocol/client";

/**
 * A server names the addresses of its sign-in itself. Without HTTPS they may be programs on this computer and in its
 * network, which no website could ask so.
 */
export function askOnlyByHttps(fetchFn: FetchLike): FetchLike {
  return async (url, init) => {
    // The library takes other errors for "not found" and goes on at another address.
    if (new URL(url).protocol !== "https:") throw new TypeError("An OAuth server named an address without HTTPS.");
    return fetchFn(url, init);
  };
}
