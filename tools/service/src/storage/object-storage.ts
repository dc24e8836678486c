/*
 * Keeps uploaded objects on disk as numbered part files, while the store's model holds what is
 * known of each upload. An upload starts with `open`, `sign` then gives an address for each part,
 * and `answer` takes the PUT requests to these addresses. Stored parts feed a running SHA-256,
 * which `complete` compares with the one declared for the upload. An object in one piece skips
 * that call: its only PUT checks the digest and completes it.
 */
import { randomUUID } from "node:crypto";
import { createReadStream } from "node:fs";
import { rm } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import type { Upload } from "../model/model.ts";
import type { Store } from "../model/store.ts";
import { createPeerServer, type PeerFault, type PeerServer } from "../peer-server.ts";
import { createPartFiles } from "./part-files.ts";
import { receiveFile } from "./receive-file.ts";
import { createSignedAddresses } from "./signed-addresses.ts";
import { createUploadDigests, digestFile } from "./upload-digests.ts";

export type StorageFault =
  | PeerFault
  /** Stores other bytes than were sent. */
  | { kind: "damage" };

export interface UploadedPart {
  partNumber: number;
  etag: string;
}

/**
 * The range counts from 0 and leaves out its end, so neighbouring parts share a boundary number
 * but no byte.
 */
export interface SignedPart {
  partNumber: number;
  startByte: number;
  endByteExclusive: number;
  uploadUrl: string;
}

export interface ObjectStorage extends Omit<PeerServer, "fail"> {
  fail(fault: StorageFault): Promise<void>;
  /** Larger objects are uploaded in parts of this size; 8 MiB at first. */
  partSizeBytes: number;
  open(object: Omit<Upload, "isComplete" | "partSizeBytes" | "uploadId">): Upload;
  /** An address for each part. */
  sign(upload: Upload, expiresAt: string): SignedPart[];
  listParts(upload: Upload): UploadedPart[];
  /** Joins the parts to one object. Works again on a complete upload. */
  complete(upload: Upload, parts: unknown): Promise<"complete" | "damaged" | "incomplete">;
  remove(upload: Upload): void;
  /** The content of a complete object. */
  read(objectKey: string): AsyncIterable<Buffer> | null;
  /** Makes every address given out so far expire. */
  expireAddresses(): void;
}

export interface ObjectStorageOptions {
  port?: number;
  store: Store;
  /** The folder for the objects. By default, it is a temporary one, which is deleted with the storage. */
  folder?: string;
  /** The key that signs the addresses. */
  key: string;
  /** Called for each part that is stored, also if it replaces an earlier one. */
  onPart?(part: { uploadId: string; partNumber: number }): void;
}

/** Object storage behind presigned addresses. Each address accepts one object or part. */
export async function createObjectStorage(options: ObjectStorageOptions): Promise<ObjectStorage> {
  const { port, store, key, folder = join(tmpdir(), `orvane-objects-${randomUUID()}`) } = options;
  const files = createPartFiles(folder);
  const addresses = createSignedAddresses(key);
  const digests = createUploadDigests(files);
  let isDamaging = false;
  // Forgets uploads whose folder is gone. This has to follow `createPartFiles`, which deletes
  // week-old folders as it starts.
  store.model.uploads = store.model.uploads.filter(files.has);
  const server = await createPeerServer({ port, answer });

  const storage: ObjectStorage = {
    ...server,
    async fail(fault) {
      // Recovers first, so that a new fault replaces the earlier one, damage included, and never
      // adds to it.
      await storage.recover();
      if (fault.kind === "damage") isDamaging = true;
      else await server.fail(fault);
    },
    async recover() {
      isDamaging = false;
      await server.recover();
    },
    partSizeBytes: 8 * 1024 * 1024,
    open(object) {
      // Null means one piece. Exactly 8 MiB still goes in one piece at the initial setting, and
      // one byte more makes two parts. The upload keeps its own copy of the size, so changing the
      // setting later doesn't shift the ranges of open uploads.
      const partSizeBytes = object.sizeBytes > storage.partSizeBytes ? storage.partSizeBytes : null;
      const upload: Upload = { ...object, uploadId: randomUUID(), partSizeBytes, isComplete: false };
      files.add(upload);
      store.change(({ uploads }) => uploads.push(upload));
      return upload;
    },
    sign: (upload, expiresAt) =>
      Array.from({ length: countParts(upload) }, (_, index) => {
        // `answer` finds the upload and the part by this signed query, not by the path.
        const query = { upload: upload.uploadId, part: String(index + 1) };
        const target = addresses.sign(`/${upload.objectKey}`, query, expiresAt);
        const uploadUrl = `http://127.0.0.1:${server.port}${target}`;
        return { partNumber: index + 1, ...findRange(upload, index + 1), uploadUrl };
      }),
    listParts: (upload) => files.list(upload).map(([partNumber, checksum]) => ({ partNumber, etag: `"${checksum}"` })),
    async complete(upload, parts) {
      // Reads whatever the updates after each part haven't covered yet. If reading fails,
      // `complete` rejects.
      const digest = await digests.update(upload);
      const stored = storage.listParts(upload);
      // The caller's list must equal the stored one exactly: same order, same quoted etags, no
      // further fields.
      if (stored.length < countParts(upload) || !isDeepStrictEqual(parts, stored)) return "incomplete";
      if (digest !== upload.sha256) return "damaged";
      markComplete(upload);
      return "complete";
    },
    remove(upload) {
      // Leaves the model first, so that a part still arriving is refused at the second `isOpen`
      // check. The files go in the background, and the caller isn't told if that fails.
      store.change((model) => {
        model.uploads = model.uploads.filter((each) => each !== upload);
      });
      files.remove(upload).catch((error: unknown) => console.error("[service] an upload stays on disk:", error));
    },
    read(objectKey) {
      const upload = store.model.uploads.find((each) => each.objectKey === objectKey && each.isComplete);
      return upload ? readParts(upload) : null;
    },
    expireAddresses: addresses.expire,
    async close() {
      await server.close();
      if (!options.folder) await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
  return storage;

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const refuse = (status: number, code: string): void => {
      response.writeHead(status, { "content-type": "application/xml" }).end(`<Error><Code>${code}</Code></Error>`);
    };
    const query = addresses.read(request.url ?? "");
    if (request.method !== "PUT" || !query) return refuse(403, "AccessDenied");
    const upload = store.model.uploads.find(({ uploadId }) => uploadId === query.get("upload"));
    if (!upload || !isOpen(upload)) return refuse(404, "NoSuchUpload");
    const isOnePiece = upload.partSizeBytes === null;
    if (isOnePiece && request.headers["content-type"] !== upload.contentType) {
      return refuse(403, "SignatureDoesNotMatch");
    }
    const partNumber = Number(query.get("part"));
    const { startByte, endByteExclusive } = findRange(upload, partNumber);
    // A part must have exactly its planned length. A request that states no length is refused too.
    if (request.headers["content-length"] !== String(endByteExclusive - startByte)) {
      return refuse(400, "UnexpectedContentLength");
    }

    // Each request writes to a path of its own, so two senders of the same part can't mix their
    // bytes.
    const arrival = files.nameArrival(upload);
    const checksum = await receive(request, arrival);
    if (checksum === null) return;
    // Digests the file on disk, not the bytes as received, so damage done while storing shows
    // here. For an upload in several parts, only `complete` finds it.
    const isDamaged = isOnePiece && (await digestFile(arrival)) !== upload.sha256;
    // Asked again because the upload may have been removed or completed while the content arrived.
    if (isDamaged || !isOpen(upload)) {
      await rm(arrival, { force: true });
      return isDamaged ? refuse(400, "BadDigest") : refuse(404, "NoSuchUpload");
    }
    // The running digest may already contain the earlier content of this part, and a hash can't
    // take bytes back. The check must come before `keep`, after which a part is always found.
    if (files.find(upload, partNumber)) digests.restart(upload);
    files.keep(upload, partNumber, arrival, checksum);
    options.onPart?.({ uploadId: upload.uploadId, partNumber });
    if (isOnePiece) markComplete(upload);
    response.writeHead(200, { etag: `"${checksum}"` }).end();
    // If this fails, `complete` tries again and reports the failure.
    digests.update(upload).catch(() => {});
  }

  /** An upload in one piece may be repeated once it is complete: its sender may have missed the response. */
  function isOpen(upload: Upload): boolean {
    return store.model.uploads.includes(upload) && (!upload.isComplete || upload.partSizeBytes === null);
  }

  /** Writes the content to a file and returns its checksum, or null if the sender hung up. */
  async function receive(request: IncomingMessage, path: string): Promise<string | null> {
    try {
      return await receiveFile(path, request, (chunk) => {
        // Flips the lowest bit of the chunk's first byte, such as 0x41 to 0x40. The checksum
        // already covers the chunk as sent, so the etag looks right and only the SHA-256 differs.
        if (isDamaging) chunk[0]! ^= 1;
      });
    } catch (error) {
      // `receiveFile` has deleted the unfinished file by now, and nobody is left to answer.
      if ((error as NodeJS.ErrnoException).code === "ECONNRESET") return null;
      throw error;
    }
  }

  function markComplete(upload: Upload): void {
    store.change(() => {
      upload.isComplete = true;
    });
  }

  async function* readParts(upload: Upload): AsyncIterable<Buffer> {
    for (const { partNumber } of storage.listParts(upload)) yield* createReadStream(files.find(upload, partNumber)!);
  }
}

/**
 * An object of 20 MiB in parts of 8 MiB has 3 parts. One piece counts as 1, even when it is empty.
 */
export function countParts({ sizeBytes, partSizeBytes }: Upload): number {
  return partSizeBytes === null ? 1 : Math.ceil(sizeBytes / partSizeBytes);
}

/**
 * Part numbers start at 1. With 20 MiB in parts of 8 MiB, part 3 starts at 16 MiB and ends at 20
 * instead of 24, as the object's size caps it.
 */
function findRange({ sizeBytes, partSizeBytes }: Upload, partNumber: number) {
  const size = partSizeBytes ?? sizeBytes;
  return { startByte: (partNumber - 1) * size, endByteExclusive: Math.min(partNumber * size, sizeBytes) };
}
