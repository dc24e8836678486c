/*
 * Measures the client's two ways to upload a file in parts, one for bundles and one for
 * attachments, beside curl sending the same bytes. A forked process plays the storage and gives
 * out a new list of signed parts before each upload. The first list only serves to cut the random
 * content into files. Later lists must therefore divide the bytes in the same way, or curl's part
 * files wouldn't fit their URLs.
 */
import { fork, spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { appendFileSync, writeFileSync } from "node:fs";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { uploadDesktopObjectTransferFromLocalFile } from "../../../apps/desktop/src/attachments/object-transfers/upload-desktop-object-transfer-from-local-file.ts";
import { uploadMultipartFileWithProgress } from "../../../shared/initPrep/src/upload/transport/upload-multipart-file-with-progress.ts";
import type { SignedPart } from "../../service/src/storage/object-storage.ts";
import { type Comparison, compareWork } from "../compare-in-turns.ts";
import type { Figure } from "../figure.ts";

const RUNS = 5;
const MEGABYTES = 512;
/**
 * 512 × 1,048,576 = 536,870,912 bytes, the size that the storage process divides into parts.
 */
const TOTAL_BYTES = MEGABYTES * 1024 ** 2;

/**
 * The aim is about 0.83 of curl's speed, which means taking 1.2 times as long.
 */
export const bundleUpload: Figure = {
  name: "Uploading a bundle in parts",
  peer: "curl --parallel",
  rate: { amount: MEGABYTES, unit: "MB/s" },
  aim: { ratio: 1 / 1.2 },
  measure: () =>
    measureUpload((filePath, parts) =>
      uploadMultipartFileWithProgress({
        filePath,
        parts,
        totalBytes: TOTAL_BYTES,
        onPartComplete: async () => {},
        onProgress: () => {},
        // Part numbers start at 1 and the array at 0, so part 1 is `parts[0]`. It gives the same
        // URL again, not a new one.
        refreshPartUploadUrl: async (partNumber) => parts[partNumber - 1]!.uploadUrl,
      }),
    ),
};

export const attachmentUpload: Figure = {
  name: "Uploading an attachment in parts",
  peer: "curl --parallel",
  rate: { amount: MEGABYTES, unit: "MB/s" },
  aim: { ratio: 1 },
  measure: () =>
    measureUpload(async (filePath, parts) => {
      const uploadSession = { sizeBytes: TOTAL_BYTES, uploadStrategy: "multipart", multipartUpload: { parts } };
      return (await uploadDesktopObjectTransferFromLocalFile({ filePath, uploadSession })).completedParts;
    }),
};

/** Compares `send` with curl: both upload a file in parts to another process. `send` returns the uploaded parts. */
async function measureUpload(send: (filePath: string, parts: SignedPart[]) => Promise<unknown[]>): Promise<Comparison> {
  await using folder = await mkdtempDisposable(join(tmpdir(), "bench-"));
  const storage = fork(new URL("../storage-side.ts", import.meta.url));
  // Takes the next message as the answer, so calls mustn't overlap: two at once would both get the
  // first list.
  const openUpload = async () => {
    storage.send(TOTAL_BYTES);
    return (await once(storage, "message"))[0] as SignedPart[];
  };
  try {
    // curl can't upload a range of a file, so each part is also a file of its own.
    const filePath = join(folder.path, "file");
    // Parts are appended in the order of the list, so they must follow each other without gaps for
    // the whole file to hold the same bytes as the part files. The end is exclusive: a part from 0
    // to 8 has 8 bytes.
    const partFiles = (await openUpload()).map(({ endByteExclusive, partNumber, startByte }) => {
      const content = randomBytes(endByteExclusive - startByte);
      writeFileSync(join(folder.path, String(partNumber)), content);
      appendFileSync(filePath, content);
      return join(folder.path, String(partNumber));
    });
    return await compareWork(
      RUNS,
      async () => {
        const parts = await openUpload();
        const sent = await send(filePath, parts);
        if (sent.length !== parts.length) throw new Error(`Storage has ${sent.length} parts.`);
      },
      async () => {
        // Each part becomes three arguments, `-T`, its file and its URL, paired by position in the
        // list.
        const transfers = (await openUpload()).flatMap(({ uploadUrl }, index) => ["-T", partFiles[index]!, uploadUrl]);
        // Without `--fail`, curl would exit with 0 even if the storage refused a part, and the
        // check below would miss it.
        const options = ["--fail", "--no-progress-meter", "--parallel", "--parallel-max", "3"];
        const child = spawn("curl", [...options, ...transfers], { stdio: ["ignore", "ignore", "inherit"] });
        const [exitCode] = await once(child, "close");
        if (exitCode !== 0) throw new Error(`curl exited ${exitCode}.`);
      },
    );
  } finally {
    // An open channel to the storage process would keep this one from ending.
    storage.disconnect();
  }
}
