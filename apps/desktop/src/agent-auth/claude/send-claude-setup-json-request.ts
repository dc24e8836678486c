import { randomUUID } from "node:crypto";
import type { IncomingMessage } from "node:http";
import { request as send } from "node:https";
import { promisify } from "node:util";
import { brotliDecompress, gunzip, inflate } from "node:zlib";
import { withSystemTrustRetry } from "@orvane/forgebay-core/system-trust";
import { throwIfDesktopAgentAuthCanceled } from "../../sign-in/desktop-agent-auth-cancellation.ts";
import { LOG_TAG } from "./create-claude-oauth-log.ts";

/** How long the connection may go without any traffic. */
export const CLAUDE_SETUP_REQUEST_TIMEOUT_MS = 15_000;
const LONGEST_ANSWER = 1024 * 1024;

const DECODERS = [
  ["br", promisify<Buffer, object, Buffer>(brotliDecompress)],
  ["gzip", promisify<Buffer, object, Buffer>(gunzip)],
  ["deflate", promisify<Buffer, object, Buffer>(inflate)],
] as const;

export interface ClaudeSetupJsonRequest {
  url: URL;
  bodyText: string;
  /** Alternating names and values. They are sent in this order, which `fetch` wouldn't keep. */
  headers: readonly string[];
  signal: AbortSignal;
}

export interface ClaudeSetupJsonAnswer {
  body: string;
  contentType: string;
  statusCode: number;
}

/** Sends a POST request, and doesn't follow redirects. */
export async function sendClaudeSetupJsonRequest(request: ClaudeSetupJsonRequest): Promise<ClaudeSetupJsonAnswer> {
  const { signal, url } = request;
  throwIfDesktopAgentAuthCanceled(signal);
  const line = { requestId: randomUUID(), method: "POST", host: url.host, path: url.pathname };
  console.info(LOG_TAG, { ...line, status: "start" });
  try {
    const { body, response } = await withSystemTrustRetry(() => attempt(request), { signal });
    const { headers, statusCode = 0 } = response;
    console.info(LOG_TAG, { ...line, status: statusCode });
    const text = (await decode(body, headers["content-encoding"] ?? "")).toString("utf8");
    return { body: text, contentType: headers["content-type"] ?? "unknown", statusCode };
  } catch (error) {
    throwIfDesktopAgentAuthCanceled(signal);
    throw error;
  }
}

async function attempt({
  bodyText,
  headers,
  signal,
  url,
}: ClaudeSetupJsonRequest): Promise<{ body: Buffer; response: IncomingMessage }> {
  const { promise, resolve, reject } = Promise.withResolvers<IncomingMessage>();
  const timeout = CLAUDE_SETUP_REQUEST_TIMEOUT_MS;
  const request = send(url, { method: "POST", headers, signal, timeout }, resolve);
  request.on("error", reject);
  request.on("timeout", () => request.destroy(new Error(`Claude setup OAuth request timed out after ${timeout}ms.`)));
  request.end(bodyText);
  const response = await promise;
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of response) {
    chunks.push(chunk);
    length += chunk.length;
    if (length > LONGEST_ANSWER) throw new Error("The answer is too long.");
  }
  return { body: Buffer.concat(chunks), response };
}

async function decode(body: Buffer, encoding: string): Promise<Buffer> {
  const [, decompress] = DECODERS.find(([name]) => encoding.toLowerCase().includes(name)) ?? [];
  return decompress ? decompress(body, { maxOutputLength: LONGEST_ANSWER }) : body;
}
