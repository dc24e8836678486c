import { randomUUID } from "node:crypto";
import type { PickedAttachment } from "../bridge/contract/attachments.ts";
import { measureFile, type PickedAttachmentRecord, releaseAttachment } from "./picked-attachment-record.ts";

export interface FoundAttachment {
  record: PickedAttachmentRecord;
  /** Aborts when the handle is revoked; every operation on its file stops then. */
  signal: AbortSignal;
}

/** All attachments that pages have handles for. A handle is valid until it is revoked or the client ends. */
export function createAttachmentRecords() {
  const records = new Map<string, { record: PickedAttachmentRecord; revocation: AbortController }>();
  return { find, register, revoke };

  function register(record: PickedAttachmentRecord): PickedAttachment {
    const pickedHandleId = randomUUID();
    records.set(pickedHandleId, { record, revocation: new AbortController() });
    return describeAttachment(pickedHandleId, record);
  }

  /** Returns the attachment with its file's present size. If the file is gone, the handle is revoked. */
  async function find(pickedHandleId: string): Promise<FoundAttachment> {
    const found = records.get(pickedHandleId);
    if (!found) throw createUnavailableError();
    const { record, revocation } = found;
    try {
      record.sizeBytes = await measureFile(record);
    } catch (error) {
      revocation.signal.throwIfAborted();
      await revoke(pickedHandleId);
      throw error;
    }
    revocation.signal.throwIfAborted();
    return { record, signal: revocation.signal };
  }

  /** False when there was no such handle. */
  async function revoke(pickedHandleId: string): Promise<boolean> {
    const found = records.get(pickedHandleId);
    if (!found) return false;
    records.delete(pickedHandleId);
    found.revocation.abort(createUnavailableError());
    await releaseAttachment(found.record);
    return true;
  }
}

export function describeAttachment(pickedHandleId: string, record: PickedAttachmentRecord): PickedAttachment {
  const { isImage, mimeType, name, sizeBytes } = record;
  return { pickedHandleId, name, mimeType, sizeBytes, isImage };
}

function createUnavailableError(): Error {
  return new Error("Selected attachment is no longer available.");
}
