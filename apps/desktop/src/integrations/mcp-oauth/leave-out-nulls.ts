import type { FetchLike } from "@modelcontextprotocol/client";
import { isRecord } from "@orvane/forgebay-core/read-value";

/**
 * Removes null fields from responses. Some servers send null for what they don't have, and the library refuses such a
 * response, or treats a token without an expiry as expired.
 */
export function leaveOutNulls(fetchFn: FetchLike): FetchLike {
  return async (url, init) => {
    const response = await fetchFn(url, init);
    const answer: unknown = await response
      .clone()
      .json()
      .catch(() => null);
    if (!isRecord(answer)) return response;
    return Response.json(Object.fromEntries(Object.entries(answer).filter(([, value]) => value !== null)), response);
  };
}
