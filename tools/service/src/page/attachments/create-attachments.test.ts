/*
 * Checks that files attached under one account never go on under another. Stubs for the client and
 * the service record each step, and `reach` switches the account in the middle of the step under
 * test. Two files go through the queue one after the other, so the final steps show what became of
 * the one under way and the one behind it.
 */
import { expect, test, vi } from "vitest";
import type { AttachmentsState } from "./create-attachments.ts";

// The first file arrives in the last case because the account is checked for the last time before
// its upload; the second is stopped at its turn in the queue.
test.each([
  { switchesAt: "pickFiles", steps: ["failed", "failed"], calls: [] },
  { switchesAt: "createUploadSession", steps: ["failed", "failed"], calls: ["createUploadSession", "failTransfer"] },
  {
    switchesAt: "completeUpload",
    steps: ["arrived", "failed"],
    calls: ["createUploadSession", "upload", "completeUpload"],
  },
])("attachments don't go to an account switched to during $switchesAt", async ({ switchesAt, steps, calls }) => {
  let viewer = "mira";
  const done: string[] = [];
  const reach = (name: string) => {
    if (name === switchesAt) viewer = "tomas";
  };
  vi.stubGlobal("localStorage", { getItem: () => null, setItem: () => {} });
  vi.stubGlobal("desktopAttachments", {
    // With a size of 0, `send` would reject the file as empty before it called the service.
    computePickedFileSha256: async () => ({ sha256: "", sizeBytes: 1 }),
    describePickedFile: async () => ({}),
    async pickFiles() {
      reach("pickFiles");
      return { files: [{ pickedHandleId: "1" }, { pickedHandleId: "2" }] };
    },
    async uploadPickedFileToObjectTransfer() {
      done.push("upload");
      return { completedParts: [] };
    },
  });
  const state: AttachmentsState = { attachments: [], attachmentNote: null };
  // Imported only after the stubs are in place, for modules that read these globals while loading.
  const { createAttachments } = await import("./create-attachments.ts");
  const attachments = createAttachments({
    async call(name) {
      // Takes `completeUpload` from `desktopObjectTransfersNode:completeUploadForViewer`.
      const [, step = ""] = /:(\w+)ForViewer/.exec(name)!;
      done.push(step);
      reach(step);
      return { transferId: "transfer" } as never;
    },
    change: (patch) => Object.assign(state, patch),
    readViewer: () => viewer,
    state,
  });
  await attachments.pick("thread", "Files");
  // `pick` resolves once the files are queued, not once they are sent.
  await vi.waitFor(() => expect(state.attachments.map(({ step }) => step.kind)).toEqual(steps));
  expect(done).toEqual(calls);
});
