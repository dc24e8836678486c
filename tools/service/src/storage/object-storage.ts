import { createHash, randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { buffer } from "node:stream/consumers";
import { createPeerServer, type PeerServer } from "../peer-server.ts";

export interface UploadedPart {
  partNumber: number;
  etag: string;
}

export interface SignedPart {
  partNumber: number;
  startByte: number;
  endByteExclusive: number;
  uploadUrl: string;
}

export interface ObjectStorage extends PeerServer {
  /** What was uploaded whole, by key. */
  readonly objects: ReadonlyMap<string, Buffer>;
  /** Larger objects are uploaded in parts of this size; 8 MiB at first. */
  partSizeBytes: number;
  signPut(key: string): string;
  startMultipart(key: string, sizeBytes: number): { uploadId: string; partSizeBytes: number; parts: SignedPart[] };
  signParts(uploadId: string, partNumbers: number[]): SignedPart[];
  listParts(uploadId: string): UploadedPart[];
  /** False when a named part is missing or another one was uploaded since. */
  completeMultipart(uploadId: string, parts: UploadedPart[]): boolean;
  abortMultipart(uploadId: string): void;
  /** Makes every address given out so far worthless, as time would. */
  expireAddresses(): void;
}

interface MultipartUpload {
  key: string;
  sizeBytes: number;
  partSizeBytes: number;
  parts: Map<number, { etag: string; body: Buffer }>;
}

/** Object storage behind presigned addresses: whoever has one may send that one object or part. */
export async function createObjectStorage(): Promise<ObjectStorage> {
  const objects = new Map<string, Buffer>();
  const uploads = new Map<string, MultipartUpload>();
  const signatures = new Map<string, (body: Buffer, etag: string) => void>();
  const server = await createPeerServer({ answer });

  const storage: ObjectStorage = {
    ...server,
    objects,
    partSizeBytes: 8 * 1024 * 1024,
    signPut: (key) => sign(key, (body) => objects.set(key, body)),
    startMultipart(key, sizeBytes) {
      const uploadId = randomUUID();
      const { partSizeBytes } = storage;
      uploads.set(uploadId, { key, sizeBytes, partSizeBytes, parts: new Map() });
      const numbers = Array.from({ length: Math.ceil(sizeBytes / partSizeBytes) }, (_, index) => index + 1);
      return { uploadId, partSizeBytes, parts: storage.signParts(uploadId, numbers) };
    },
    signParts(uploadId, partNumbers) {
      const upload = uploads.get(uploadId);
      if (!upload) return [];
      const { key, sizeBytes, partSizeBytes, parts } = upload;
      return partNumbers.map((partNumber) => ({
        partNumber,
        startByte: (partNumber - 1) * partSizeBytes,
        endByteExclusive: Math.min(partNumber * partSizeBytes, sizeBytes),
        uploadUrl: sign(key, (body, etag) => parts.set(partNumber, { etag, body })),
      }));
    },
    listParts: (uploadId) =>
      [...(uploads.get(uploadId)?.parts ?? [])]
        .map(([partNumber, { etag }]) => ({ partNumber, etag }))
        .sort((a, b) => a.partNumber - b.partNumber),
    completeMultipart(uploadId, parts) {
      const upload = uploads.get(uploadId);
      const stored = parts.map(({ partNumber, etag }) => {
        const part = upload?.parts.get(partNumber);
        return part?.etag === etag ? part.body : null;
      });
      if (!upload || stored.includes(null)) return false;
      objects.set(upload.key, Buffer.concat(stored as Buffer[]));
      uploads.delete(uploadId);
      return true;
    },
    abortMultipart: (uploadId) => void uploads.delete(uploadId),
    expireAddresses: () => signatures.clear(),
  };
  return storage;

  function sign(key: string, store: (body: Buffer, etag: string) => void): string {
    const signature = randomUUID();
    signatures.set(signature, store);
    return `http://127.0.0.1:${server.port}/${key}?signature=${signature}`;
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { searchParams } = new URL(request.url ?? "/", "http://localhost");
    const store = signatures.get(searchParams.get("signature") ?? "");
    const body = await buffer(request);
    if (request.method !== "PUT" || !store) {
      response.writeHead(403, { "content-type": "application/xml" }).end("<Error><Code>AccessDenied</Code></Error>");
      return;
    }
    const etag = `"${createHash("md5").update(body).digest("hex")}"`;
    store(body, etag);
    response.writeHead(200, { etag }).end();
  }
}
