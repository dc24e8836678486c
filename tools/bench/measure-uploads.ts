/*
 * Measures two of the client's upload paths, bundles and attachments, against curl with one shared
 * procedure. Each exported function supplies only a `Send` that adapts its uploader;
 * `measureUpload` prepares the files, runs the turns and converts times to rates. A forked storage
 * process issues new signed parts for each run. The local pieces are cut once, after the first
 * answer, so storage must split later uploads of this size in the same way.
 */
import { fork, spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { appendFileSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { uploadDesktopObjectTransferFromLocalFile } from "../../apps/desktop/src/main-runtime/attachments/object-transfers/upload-desktop-object-transfer-from-local-file.ts";
import { uploadMultipartFileWithProgress } from "../../shared/initPrep/src/upload/transport/upload-multipart-file-with-progress.ts";
import type { SignedPart } from "../service/src/storage/object-storage.ts";
import { compareInTurns, type TurnsComparison } from "./compare-in-turns.ts";

const RUNS = 5;
const TOTAL_BYTES = 512 * 1024 ** 2;

/** Gives what storage has then. */
type Send = (filePath: string, parts: SignedPart[]) => Promise<unknown[]>;

export const measureBundleUpload = () =>
  measureUpload((filePath, parts) =>
    uploadMultipartFileWithProgress({
      filePath,
      parts,
      totalBytes: TOTAL_BYTES,
      onPartComplete: async () => {},
      onProgress: () => {},
      // Looks the part up by position, which holds while parts are numbered from 1 and listed in
      // order.
      refreshPartUploadUrl: async (partNumber) => parts[partNumber - 1]!.uploadUrl,
    }),
  );

export const measureAttachmentUpload = () =>
  measureUpload(async (filePath, parts) => {
    // The attachment uploader takes its parts from a session, so the signed parts are wrapped in
    // the multipart form of one.
    const uploadSession = { sizeBytes: TOTAL_BYTES, uploadStrategy: "multipart", multipartUpload: { parts } };
    return (await uploadDesktopObjectTransferFromLocalFile({ filePath, uploadSession })).completedParts;
  });

/** Sending a file in parts beside curl, in turns, to storage in another process; in MB/s. */
async function measureUpload(send: Send): Promise<TurnsComparison> {
  const folder = mkdtempSync(join(tmpdir(), "bench-"));
  const storage = fork(new URL("storage-side.ts", import.meta.url));
  // Takes the next message as the answer to the size just sent, so a second call must wait for the
  // first to finish.
  const openUpload = async () => {
    storage.send(TOTAL_BYTES);
    return (await once(storage, "message"))[0] as SignedPart[];
  };
  try {
    // curl takes whole files.
    const filePath = join(folder, "file");
    // Writes each piece twice: alone for curl and appended to the whole file for the client. The
    // appended file fits the byte ranges only if the parts are listed from the start of the file
    // without gaps.
    const partFiles = (await openUpload()).map(({ endByteExclusive, partNumber, startByte }) => {
      const content = randomBytes(endByteExclusive - startByte);
      writeFileSync(join(folder, String(partNumber)), content);
      appendFileSync(filePath, content);
      return join(folder, String(partNumber));
    });
    const times = await compareInTurns(
      RUNS,
      async () => {
        const parts = await openUpload();
        const sent = await send(filePath, parts);
        // Both uploaders return one entry for each part sent; a shorter or longer list fails the
        // run instead of giving a rate for a partial transfer.
        if (sent.length !== parts.length) throw new Error(`Storage has ${sent.length} parts.`);
      },
      async () => {
        const transfers = (await openUpload()).flatMap(({ uploadUrl }, index) => ["-T", partFiles[index]!, uploadUrl]);
        const options = ["--fail", "--no-progress-meter", "--parallel", "--parallel-max", "3"];
        const child = spawn("curl", [...options, ...transfers], { stdio: ["ignore", "ignore", "inherit"] });
        const [exitCode] = await once(child, "close");
        // curl reports a refused upload through its exit code because of `--fail`.
        if (exitCode !== 0) throw new Error(`curl exited ${exitCode}.`);
      },
    );
    // Bytes / 1,000 / ms equals millions of bytes per second: 536,870,912 bytes in 2,000 ms give
    // about 268. Times become rates here, so higher is better in the result.
    const toRate = (ms: number) => TOTAL_BYTES / 1_000 / ms;
    // The spread keeps the other fields of the comparison; only the two lists are converted.
    return { ...times, ours: times.ours.map(toRate), theirs: times.theirs.map(toRate) };
  } finally {
    storage.disconnect();
    rmSync(folder, { recursive: true, force: true });
  }
}
