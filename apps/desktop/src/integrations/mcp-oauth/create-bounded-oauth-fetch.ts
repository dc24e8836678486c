import type { FetchLike } from "@modelcontextprotocol/client";
import { fetchWithSystemTrust } from "@orvane/forgebay-core/system-trust";

const MAX_OAUTH_RESPONSE_BYTES = 256 * 1024;
const REQUEST_TIMEOUT_MS = 30_000;

/**
 * Limits the size and the time of responses, as servers may send anything. Throws only `TypeError`s: the library treats
 * other errors as "not found" and tries another address.
 */
export function createBoundedOAuthFetch(signal: AbortSignal): FetchLike {
  return async (url, init) => {
    const signals = [signal, AbortSignal.timeout(REQUEST_TIMEOUT_MS), ...(init?.signal ? [init.signal] : [])];
    try {
      const response = await fetchWithSystemTrust(url, {
        ...init,
        // Requests with a body follow no redirect: its target would get the code and the verifier.
        redirect: init?.body ? "error" : "follow",
        signal: AbortSignal.any(signals),
      });
      const { headers, status, statusText } = response;
      return new Response(await readBoundedResponseBody(response), { headers, status, statusText });
    } catch (cause) {
      throw cause instanceof TypeError ? cause : new TypeError("The OAuth server did not answer.", { cause });
    }
  };
}

export class McpOAuthResponseTooLargeError extends TypeError {}

async function readBoundedResponseBody({ body, headers }: Response): Promise<Buffer<ArrayBuffer> | null> {
  if (Number(headers.get("content-length")) > MAX_OAUTH_RESPONSE_BYTES) {
    await body?.cancel();
    throw new McpOAuthResponseTooLargeError();
  }
  const pieces: Uint8Array[] = [];
  let size = 0;
  // Leaving the loop also ends the request.
  for await (const piece of body ?? []) {
    pieces.push(piece);
    size += piece.length;
    if (size > MAX_OAUTH_RESPONSE_BYTES) throw new McpOAuthResponseTooLargeError();
  }
  return size > 0 ? Buffer.concat(pieces) : null;
}
