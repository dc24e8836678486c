import type { FetchLike } from "@modelcontextprotocol/client";
import { isRecord } from "@orvane/forgebay-core/read-value";

/**
 * Some servers name what they don't have, with null. The library refuses such an answer, or takes a token without an end
 * for one that has ended.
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
