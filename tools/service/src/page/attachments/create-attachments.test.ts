import { expect, test, vi } from "vitest";
import type { AttachmentsState } from "./create-attachments.ts";

test("what waits for its turn doesn't go to the account that is there by then", async () => {
  vi.stubGlobal("localStorage", { getItem: () => null, setItem: () => {} });
  vi.stubGlobal("desktopAttachments", {
    computePickedFileSha256: async () => ({ sha256: "", sizeBytes: 1 }),
    describePickedFile: async () => ({}),
    pickFiles: async () => ({ files: [{ pickedHandleId: "1" }, { pickedHandleId: "2" }] }),
    uploadPickedFileToObjectTransfer: async () => ({ completedParts: [] }),
  });
  const state: AttachmentsState = { attachments: [], attachmentNote: null };
  let viewer = "mira";
  const { createAttachments } = await import("./create-attachments.ts");
  const attachments = createAttachments({
    async call(name) {
      if (name.includes("complete")) viewer = "tomas";
      return {} as never;
    },
    change: (patch) => Object.assign(state, patch),
    readViewer: () => viewer,
    state,
  });
  await attachments.pick("thread", "Files");
  await vi.waitFor(() => expect(state.attachments.map(({ step }) => step.kind)).toEqual(["arrived", "failed"]));
});
