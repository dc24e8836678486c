import type { IncomingMessage, ServerResponse } from "node:http";
import { buffer } from "node:stream/consumers";
import { promisify } from "node:util";
import { gunzip } from "node:zlib";
import { createPeerServer, type PeerServer } from "../peer-server.ts";
import { type EnvelopeItem, parseEnvelope } from "./parse-envelope.ts";

export interface CrashReportReceiver extends PeerServer {
  /** The address that a reporting client is configured with. */
  readonly dsn: string;
}

const PUBLIC_KEY = "0123456789abcdef0123456789abcdef";

/** Takes the envelopes of the `@sentry/node` client library. */
export async function createCrashReportReceiver({
  onItem,
}: {
  onItem(item: EnvelopeItem): void;
}): Promise<CrashReportReceiver> {
  const server = await createPeerServer({ answer });
  return { ...server, dsn: `http://${PUBLIC_KEY}@127.0.0.1:${server.port}/1` };

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!request.url?.startsWith("/api/1/envelope/")) {
      response.writeHead(404).end();
      return;
    }
    const body = await buffer(request);
    const envelope = parseEnvelope(
      request.headers["content-encoding"] === "gzip" ? await promisify(gunzip)(body) : body,
    );
    for (const item of envelope.items) onItem(item);
    response.writeHead(200, { "content-type": "application/json" });
    response.end(JSON.stringify({ id: envelope.header.event_id ?? null }));
  }
}
