import { type Child, el } from "../dom.ts";
import type { Actions, PageState } from "../state.ts";
import { attachmentList } from "./attachment-list.ts";

export interface AttachmentFields {
  /** Buttons to choose files and folders. */
  buttons: Child;
  /** The attached files, and a note on what became of those chosen last. */
  list: Child;
  /** False until all attached files have arrived. */
  areReady: boolean;
  /** Event handlers for the element onto which people drop files, or into which they paste them. */
  handlers: Record<string, (event: DragEvent & ClipboardEvent) => void>;
}

/** The composer's parts for attached files. */
export function attachmentFields(draftKey: string, state: PageState, { attachments }: Actions): AttachmentFields {
  const own = state.attachments.filter((attachment) => attachment.draftKey === draftKey);
  const note = state.attachmentNote?.draftKey === draftKey ? state.attachmentNote : null;
  const isBusy = note?.giveUp !== undefined;
  const isOffered = attachments.isOffered && state.overview?.viewer != null;
  const take = (event: Event, files: FileList | undefined) => {
    if (!isOffered || !files?.length) return;
    event.preventDefault();
    void attachments.takeFiles(draftKey, [...files]);
  };
  return {
    buttons:
      isOffered &&
      (["Files", "Folders"] as const).map((kind) =>
        el(
          "button",
          { type: "button", class: "plain", disabled: isBusy, onclick: () => attachments.pick(draftKey, kind) },
          `Attach ${kind.toLowerCase()}…`,
        ),
      ),
    list: [
      attachmentList(own, attachments),
      el(
        "p",
        { class: "attachment-note", role: "status" },
        note?.text,
        note?.giveUp && el("button", { type: "button", class: "plain", onclick: note.giveUp }, "Never mind"),
      ),
    ],
    areReady: !isBusy && own.every(({ step }) => step.kind === "arrived"),
    handlers: {
      ondragover: (event) => isOffered && event.preventDefault(),
      ondrop: (event) => take(event, event.dataTransfer?.files),
      onpaste: (event) => take(event, event.clipboardData?.files),
    },
  };
}
