/*
 * Hands out one-time upload addresses and serves the uploaded files. A token lives in memory until
 * a POST uses it up; the body then goes into the store's model under a new random id, by which it
 * is read.
 */
import { randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { buffer } from "node:stream/consumers";
import type { Store } from "../model/store.ts";

const PREFIX = "/api/storage/";

/** The backend's own files: read by anyone who knows their id, written once through an upload address. */
export function createFileStorage({ model }: Store): {
  createUploadPath(): string;
  answer(request: IncomingMessage, response: ServerResponse): Promise<void>;
} {
  const uploads = new Set<string>();

  return {
    createUploadPath() {
      const token = randomUUID();
      uploads.add(token);
      return `${PREFIX}upload?token=${token}`;
    },
    async answer(request, response) {
      const url = new URL(request.url ?? "/", "http://localhost");
      const token = url.searchParams.get("token");
      // `delete` returns true only the first time, and comes last so that no other kind of request
      // uses up the token.
      if (request.method === "POST" && url.pathname === `${PREFIX}upload` && token && uploads.delete(token)) {
        const storageId = randomUUID();
        const contentType = request.headers["content-type"] ?? "application/octet-stream";
        // `push` runs once the whole body has arrived, so an upload that breaks off stores
        // nothing, though its token is spent.
        model.files.push({ storageId, contentType, body: await buffer(request) });
        response.writeHead(200, { "content-type": "application/json" }).end(JSON.stringify({ storageId }));
        return;
      }
      const file = model.files.find(({ storageId }) => url.pathname === PREFIX + storageId);
      if (file) response.writeHead(200, { "content-type": file.contentType }).end(file.body);
      else response.writeHead(404).end();
    },
  };
}
