import type { FetchLike } from "@modelcontextprotocol/client";

/**
 * Refuses addresses without HTTPS. An MCP server names the addresses of its own sign-in, and could name programs on
 * this computer or in its network. Browsers wouldn't let a website send them such requests.
 */
export function askOnlyByHttps(fetchFn: FetchLike): FetchLike {
  return async (url, init) => {
    // A `TypeError`: the library treats all other errors as "not found" and tries another address.
    if (new URL(url).protocol !== "https:") throw new TypeError("An OAuth server named an address without HTTPS.");
    return fetchFn(url, init);
  };
}
