import { type Child, el } from "../dom.ts";
import type { Actions, PageState } from "../state.ts";
import { attachmentList } from "./attachment-list.ts";

export interface AttachmentFields {
  /** Buttons that pick. */
  buttons: Child;
  /** What goes along so far. */
  list: Child;
  /** False while something is still on its way. */
  areReady: boolean;
  /** For the element onto which people drop, or in which they paste. */
  handlers: Record<string, (event: DragEvent & ClipboardEvent) => void>;
}

/** The places of a request's form that have to do with files. */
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
