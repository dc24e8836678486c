import { client, type PickedAttachment, type PickedAttachmentBatch } from "../client.ts";
import { readDraft, saveDraft } from "../drafts.ts";
import { describeFailure } from "../format.ts";

/** A file or packed folder on its way to an agent. */
export interface Attachment extends PickedAttachment {
  /** The id of the thread that it goes to; for a new thread, its machine's. */
  draftKey: string;
  /** A data URL, once the client has given it. */
  thumbnail?: string;
  /** The id of the latest attempt's transfer. The transfer may go on without the page that began it. */
  transferId?: string;
  step:
    | { kind: "waiting" }
    | { kind: "sending"; percent: number }
    | { kind: "arrived" }
    | { kind: "failed"; reason: string; isLost?: boolean };
}

export type Attachments = ReturnType<typeof createAttachments>;

/** What the page shows of attachments. */
export interface AttachmentsState {
  /** The attachments of requests that aren't sent yet, in all threads. */
  attachments: Attachment[];
  /** The message about the files that the person has just chosen. `giveUp` is there while the client prepares them. */
  attachmentNote: { draftKey: string; text: string; giveUp?: () => void } | null;
}

interface AttachmentsDeps {
  state: AttachmentsState;
  change(patch: Partial<AttachmentsState>): void;
  /** Calls the service for the account that is signed in. */
  call<Answer>(name: string, args: Record<string, unknown>): Promise<Answer>;
  readViewer(): string | null;
}

const TRANSFERS = "desktopObjectTransfersNode";
/** Larger pictures go without a thumbnail. */
const MAX_THUMBNAIL_BYTES = 20_000_000;

const DRAFT = "attachments";

/** Restores all attachments after a reload: the request's text is restored, too, and would be sent without them. */
export function recallAttachments(): Attachment[] {
  return JSON.parse(readDraft(DRAFT) || "[]");
}

/** Uploads files as soon as the person has attached them, one after the other. */
export function createAttachments({ call, change, readViewer, state }: AttachmentsDeps) {
  const inClient = client.desktopAttachments!;
  let queue = Promise.resolve();
  for (const attachment of state.attachments) {
    showThumbnail(attachment);
    if (attachment.step.kind !== "arrived") void miss(attachment);
  }

  return {
    isOffered: client.desktopAttachments !== undefined,
    pick: (draftKey: string, kind: "Files" | "Folders") =>
      take(draftKey, kind === "Files" ? inClient.pickFiles : inClient.pickFolders),
    /** Takes dropped or pasted files. One without a path on this computer, such as a screenshot, comes as its bytes. */
    takeFiles: (draftKey: string, files: File[]) =>
      take(draftKey, async () => {
        try {
          return await inClient.adoptDroppedEntries(files);
        } catch (error) {
          if (!describeFailure(error).includes("is not a local file")) throw error;
          return inClient.importBrowserFiles(files);
        }
      }),
    tryAgain(attachment: Attachment) {
      if (attachment.transferId) void giveUp(attachment.transferId, "upload_failed");
      update(attachment, { step: { kind: "waiting" } });
      enqueue(attachment, readViewer());
    },
    async takeBack({ pickedHandleId, transferId }: Attachment) {
      keep(state.attachments.filter((each) => each.pickedHandleId !== pickedHandleId));
      await inClient.revokePickedFile(pickedHandleId);
      if (transferId) await giveUp(transferId, "taken_back");
    },
    /** Sends a request with its attachments, and removes them from the form once it has gone out. */
    async sendAlong<Answer>(draftKey: string, send: (transferIds: string[]) => Promise<Answer>): Promise<Answer> {
      const sent = state.attachments.filter((attachment) => attachment.draftKey === draftKey);
      const answer = await send(sent.map(({ transferId }) => transferId!)).catch(async (error: unknown) => {
        const missing = readMissing(error);
        await Promise.all(sent.filter(({ transferId }) => missing.includes(transferId)).map(miss));
        throw error;
      });
      const handles = sent.map(({ pickedHandleId }) => pickedHandleId);
      // The person may have attached more files meanwhile.
      keep(state.attachments.filter(({ pickedHandleId }) => !handles.includes(pickedHandleId)));
      for (const pickedHandleId of handles) void inClient.revokePickedFile(pickedHandleId);
      return answer;
    },
  };

  async function take(draftKey: string, give: () => Promise<PickedAttachmentBatch>): Promise<void> {
    const tell = (text: string) => change({ attachmentNote: { draftKey, text } });
    const account = readViewer();
    let isGivenUp = false;
    const giveUp = () => {
      isGivenUp = true;
      change({ attachmentNote: null });
    };
    change({ attachmentNote: { draftKey, text: "Preparing…", giveUp } });
    try {
      const { files, oversizedFolderName } = await give();
      if (isGivenUp) {
        for (const { pickedHandleId } of files) void inClient.revokePickedFile(pickedHandleId);
        return;
      }
      const attachments = files.map((file): Attachment => ({ ...file, draftKey, step: { kind: "waiting" } }));
      keep([...state.attachments, ...attachments]);
      for (const attachment of attachments) enqueue(attachment, account);
      if (oversizedFolderName) {
        tell(`The folder “${oversizedFolderName}” is too large, even packed. Nothing was attached.`);
      } else change({ attachmentNote: null });
    } catch (error) {
      if (!isGivenUp) tell(`Nothing was attached. ${describeFailure(error)}`);
    }
  }

  /** Sends the file only while the account that attached it is signed in. Otherwise, another account would get it. */
  function enqueue(attachment: Attachment, account: string | null): void {
    showThumbnail(attachment);
    queue = queue.then(() => (readViewer() === account ? send(attachment, account) : miss(attachment)));
  }

  function showThumbnail(attachment: Attachment): void {
    if (!attachment.isImage || attachment.thumbnail || attachment.sizeBytes > MAX_THUMBNAIL_BYTES) return;
    inClient
      .readPickedFile(attachment.pickedHandleId)
      .then(({ dataUrl }) => dataUrl && update(attachment, { thumbnail: dataUrl }))
      .catch(() => {});
  }

  async function send(attachment: Attachment, account: string | null): Promise<void> {
    const { mimeType, name, pickedHandleId } = attachment;
    if (!isWanted(attachment)) return;
    let transferId = "";
    try {
      update(attachment, { step: { kind: "sending", percent: 0 } });
      const { sha256, sizeBytes } = await inClient.computePickedFileSha256(pickedHandleId);
      if (sizeBytes === 0) throw new Error("This file is empty.");
      const uploadSession = await call<{ transferId: string; uploadStrategy: string }>(
        `${TRANSFERS}:createUploadSessionForViewer`,
        { contentType: mimeType, fileName: name, purpose: "thread_attachment", sha256, sizeBytes },
      );
      ({ transferId } = uploadSession);
      update(attachment, { transferId });
      // Another account may be signed in by now, and would get the file.
      if (readViewer() !== account) throw new Error("This has not arrived.");
      const { completedParts } = await inClient.uploadPickedFileToObjectTransfer({
        pickedHandleId,
        uploadSession,
        onProgress: createProgressListener(attachment),
      });
      await call(`${TRANSFERS}:completeUploadForViewer`, {
        transferId,
        uploadStrategy: uploadSession.uploadStrategy,
        ...(completedParts.length > 0 && { completedParts }),
      });
      if (!isWanted(attachment)) throw new Error("It was taken back.");
      update(attachment, { sizeBytes, step: { kind: "arrived" } });
    } catch (error) {
      update(attachment, { step: { kind: "failed", reason: describeFailure(error) } });
      if (transferId) await giveUp(transferId, "upload_failed");
    }
  }

  /** Marks a file that hasn't arrived as failed. It can be sent again until the client quits or the file is gone. */
  async function miss(attachment: Attachment): Promise<void> {
    // If the client fails to answer, it may still have the file; and the rest of the queue has to go on.
    const file = await inClient.describePickedFile(attachment.pickedHandleId).catch(() => undefined);
    const isLost = file === null;
    const reason = isLost ? "This has not arrived. Attach it again." : "This has not arrived.";
    update(attachment, { step: { kind: "failed", reason, isLost } });
  }

  /** The client reports each chunk, but the page shows only whole percents. */
  function createProgressListener(attachment: Attachment) {
    let shown = 0;
    return ({ totalBytes, uploadedBytes }: { totalBytes: number; uploadedBytes: number }): void => {
      const percent = Math.floor((uploadedBytes / totalBytes) * 100);
      if (percent !== shown) update(attachment, { step: { kind: "sending", percent } });
      shown = percent;
    };
  }

  async function giveUp(transferId: string, failureReason: string): Promise<void> {
    await call(`${TRANSFERS}:failTransferForViewer`, { transferId, failureReason }).catch(() => {});
  }

  function isWanted({ pickedHandleId }: Attachment): boolean {
    return state.attachments.some((attachment) => attachment.pickedHandleId === pickedHandleId);
  }

  function update({ pickedHandleId }: Attachment, patch: Partial<Attachment>): void {
    keep(
      state.attachments.map((attachment) =>
        attachment.pickedHandleId === pickedHandleId ? { ...attachment, ...patch } : attachment,
      ),
    );
  }

  function keep(attachments: Attachment[]): void {
    change({ attachments });
    saveDraft(DRAFT, attachments.length > 0 ? JSON.stringify(attachments.map(({ thumbnail, ...rest }) => rest)) : "");
  }
}

/** The ids of the transfers that the service didn't find, if it has refused a request for that reason. */
function readMissing(error: unknown): unknown[] {
  return (error as { cause?: { data?: { missing?: unknown[] } } }).cause?.data?.missing ?? [];
}
