import { client, type PickedAttachment, type PickedAttachmentBatch } from "../client.ts";
import { readDraft, saveDraft } from "../drafts.ts";
import { describeFailure } from "../format.ts";

/** A file or packed folder on its way to an agent. */
export interface Attachment extends PickedAttachment {
  /** The thread that it goes to, or the machine where one will begin. */
  draftKey: string;
  /** A data URL, once the client has given it. */
  thumbnail?: string;
  /** Of the latest try, which may go on without the page that began it. */
  transferId?: string;
  step:
    | { kind: "waiting" }
    | { kind: "sending"; percent: number }
    | { kind: "arrived" }
    | { kind: "failed"; reason: string; isLost?: boolean };
}

export type Attachments = ReturnType<typeof createAttachments>;

/** What the page shows of them. */
export interface AttachmentsState {
  /** What goes out with the next requests, for all threads. */
  attachments: Attachment[];
  /** What became of the files that the person has just given; while the client prepares them, they can give up. */
  attachmentNote: { draftKey: string; text: string; giveUp?: () => void } | null;
}

interface AttachmentsDeps {
  state: AttachmentsState;
  change(patch: Partial<AttachmentsState>): void;
  /** Asks the service, for whoever is signed in. */
  call<Answer>(name: string, args: Record<string, unknown>): Promise<Answer>;
  readViewer(): string | null;
}

const TRANSFERS = "desktopObjectTransfersNode";
/** Larger pictures go without a thumbnail. */
const MAX_THUMBNAIL_BYTES = 20_000_000;

const DRAFT = "attachments";

/** All of them outlast the page: the text would go out without those that were on their way. */
export function recallAttachments(): Attachment[] {
  return JSON.parse(readDraft(DRAFT) || "[]");
}

/** Takes files to the service as soon as the person has given them, one after the other. */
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
    /** Dropped or pasted ones. What has no place on this computer, as a picture of the screen, comes as its bytes. */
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
    /** Sends a request with the transfers that go along, which are done with when it has gone out. */
    async sendAlong<Answer>(draftKey: string, send: (transferIds: string[]) => Promise<Answer>): Promise<Answer> {
      const sent = state.attachments.filter((attachment) => attachment.draftKey === draftKey);
      const answer = await send(sent.map(({ transferId }) => transferId!)).catch(async (error: unknown) => {
        const missing = readMissing(error);
        await Promise.all(sent.filter(({ transferId }) => missing.includes(transferId)).map(miss));
        throw error;
      });
      const handles = sent.map(({ pickedHandleId }) => pickedHandleId);
      // The person may have given more meanwhile.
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

  /** `account` is whoever has given it. Somebody else may be there when its turn comes, and would get it. */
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
      // The service has begun it for whoever is there by now.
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

  /** The service hasn't got it. The client can read it again until it ends, if the file is still there. */
  async function miss(attachment: Attachment): Promise<void> {
    // A client that fails to answer may still have it, and those behind it in the queue have to go on.
    const file = await inClient.describePickedFile(attachment.pickedHandleId).catch(() => undefined);
    const isLost = file === null;
    const reason = isLost ? "This has not arrived. Attach it again." : "This has not arrived.";
    update(attachment, { step: { kind: "failed", reason, isLost } });
  }

  /** The client tells of every piece; people see whole percents. */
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

/** The transfers that the service hasn't got, as it says when it refuses a request for them. */
function readMissing(error: unknown): unknown[] {
  return (error as { cause?: { data?: { missing?: unknown[] } } }).cause?.data?.missing ?? [];
}
