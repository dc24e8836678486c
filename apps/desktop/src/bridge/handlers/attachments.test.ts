/*
 * Tests attachment calls from the page's side of the bridge down to fake components. The table
 * covers which values are passed on and which are refused. The later tests give openBridge a mock
 * for one component method and look at what it receives. The upload tests keep the progress
 * callbacks that the component was given and call them after an upload has ended or its page has
 * moved on.
 */
import { expect, test, vi } from "vitest";
import type { DesktopPageObjects } from "../page/create-page-objects.ts";
import { openBridge } from "../testing/open-bridge.ts";
import { reachedBy } from "../testing/reached-by.ts";

type Attachments = DesktopPageObjects["desktopAttachments"];

/**
 * Two zero bytes serve as the content unless the given file has its own arrayBuffer: it is spread
 * last, so its fields win.
 */
const imported = (file: object) => [{ arrayBuffer: async () => new ArrayBuffer(2), ...file }] as File[];

// A list as the outcome holds the component calls that were reached, and a string is the message
// of the refusal.
test.each<[string, (attachments: Attachments) => unknown, unknown]>([
  ["an empty drop", (attachments) => attachments.adoptDroppedFiles([]), [["attachments.registerDroppedPaths", []]]],
  ["a blank handle", (attachments) => attachments.readPickedFile(" "), "Invalid picked attachment handle."],
  ["a handle", (attachments) => attachments.revokePickedFile(" h "), [["attachments.revokePickedFile", "h"]]],
  [
    "a nameless import",
    (attachments) => attachments.importBrowserFiles(imported({ name: 5, type: "image/png" })),
    [["attachments.importBrowserFiles", [{ name: "", mimeType: "image/png", bytes: new ArrayBuffer(2) }]]],
  ],
  [
    "an import without bytes",
    (attachments) => attachments.importBrowserFiles(imported({ arrayBuffer: async () => "text" })),
    "Invalid imported attachment bytes.",
  ],
])("checks what pages send: %s", async (_input, call, outcome) => {
  expect(await reachedBy(({ desktopAttachments }) => call(desktopAttachments))).toEqual(outcome);
});

test("a typed array over a part of its buffer imports only that part", async () => {
  const importBrowserFiles = vi.fn();
  const { ipcOf, page } = openBridge({ components: { attachments: { importBrowserFiles } } });
  // The subarray shares the buffer of four bytes, so sending on the whole buffer would import 1,
  // 2, 3, 4 instead of 2, 3.
  const bytes = new Uint8Array([1, 2, 3, 4]).subarray(1, 3);
  // The entry has neither name nor type, which is why both arrive as empty strings below.
  await ipcOf(page).invoke("desktop-attachments:import-browser-files", [{ bytes }]);
  expect(importBrowserFiles).toHaveBeenCalledWith([{ name: "", mimeType: "", bytes: new Uint8Array([2, 3]) }]);
});

test("a dropped file keeps every character of its path, and one without a path is refused", async () => {
  const registerEntries = vi.fn();
  const bridge = openBridge({ components: { attachments: { registerEntries } } });
  // Each fake file's name serves as its path here, so an empty name makes a file without a path.
  const { desktopAttachments } = bridge.load((file) => file.name);
  const named = (...names: string[]) => names.map((name) => ({ name })) as File[];

  // The path ends in a blank, which trimming would lose.
  await desktopAttachments.adoptDroppedEntries(named("/home/me/notes "));
  expect(registerEntries.mock.calls).toEqual([[["/home/me/notes "]]]);
  expect(() => desktopAttachments.adoptDroppedFiles(named("/a", ""))).toThrow(
    "Dropped attachment is not a local file.",
  );
  expect(() => desktopAttachments.adoptDroppedFiles({} as never)).toThrow("provided as an array of File objects.");
});

test("each upload's listener gets only that upload's progress, until it ends", async () => {
  type Upload = { onProgress(progress: object): void; pickedHandleId: string };
  const uploads: Upload[] = [];
  const uploadPickedFileToObjectTransfer = async (upload: Upload) => {
    uploads.push(upload);
    // Reports while the upload is still running. The number of uploads so far serves as the byte
    // count, so "a" hears 1 and "b" hears 2.
    upload.onProgress({ totalBytes: 10, uploadedBytes: uploads.length });
    return { completedParts: [] };
  };
  const { load, page } = openBridge({ components: { attachments: { uploadPickedFileToObjectTransfer } } });
  const { desktopAttachments } = load();
  const heard: unknown[] = [];
  const upload = (pickedHandleId: string) =>
    desktopAttachments.uploadPickedFileToObjectTransfer({
      onProgress: ({ uploadedBytes }) => heard.push([pickedHandleId, uploadedBytes]),
      pickedHandleId,
      uploadSession: {},
    });

  expect(await Promise.all([upload("a"), upload("b")])).toEqual([{ completedParts: [] }, { completedParts: [] }]);
  // Upload "a" has already returned its result, so its listener must not hear these 10 bytes.
  uploads[0]!.onProgress({ totalBytes: 10, uploadedBytes: 10 });
  expect(heard).toEqual([
    ["a", 1],
    ["b", 2],
  ]);
  // The component may still report after the page is gone, and that report must not throw into it.
  page.destroy();
  expect(() => uploads[1]!.onProgress({ totalBytes: 10, uploadedBytes: 10 })).not.toThrow();
});

test("after a reload, the first upload's listener gets no progress of an earlier upload", async () => {
  const progress: ((progress: object) => void)[] = [];
  const uploadPickedFileToObjectTransfer = ({ onProgress }: { onProgress(progress: object): void }) => {
    progress.push(onProgress);
    // Never settles, so both uploads are still running when their progress is reported.
    return new Promise<never>(() => {});
  };
  const { load, page } = openBridge({ components: { attachments: { uploadPickedFileToObjectTransfer } } });
  // Each call loads the page's objects anew, so the second upload is the first one of its own
  // document.
  const upload = (onProgress?: () => void) =>
    load().desktopAttachments.uploadPickedFileToObjectTransfer({ onProgress, pickedHandleId: "h", uploadSession: {} });
  const onProgress = vi.fn();
  void upload();
  // The request has to arrive before the page navigates. Otherwise the handler could take the next
  // document for the one that asked.
  await vi.waitFor(() => expect(progress).toHaveLength(1));
  page.emit("did-navigate");
  void upload(onProgress);
  await vi.waitFor(() => expect(progress).toHaveLength(2));

  // Both uploads are the first of their documents and so share a request id. Without the handler's
  // check of the document, the new listener would also hear these 9 bytes.
  progress[0]!({ totalBytes: 10, uploadedBytes: 9 });
  progress[1]!({ totalBytes: 20, uploadedBytes: 1 });
  expect(onProgress.mock.calls).toEqual([[{ totalBytes: 20, uploadedBytes: 1 }]]);
});
