/*
 * Compares the client's multipart upload with curl sending the same bytes. A forked storage
 * process hands out signed parts on request, and the first set of them decides how the random test
 * file is cut. Each side then opens a fresh upload in each of its runs, so that cost falls on
 * both. The pieces are reused by index, so later uploads must be split like the first.
 */
import { fork, spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { appendFileSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { uploadMultipartFileWithProgress } from "../../shared/initPrep/src/upload/transport/upload-multipart-file-with-progress.ts";
import type { SignedPart } from "../service/src/storage/object-storage.ts";
import { compareInTurns, type TurnsComparison } from "./compare-in-turns.ts";

const RUNS = 5;
const TOTAL_BYTES = 512 * 1024 ** 2;

/** Sending an encrypted bundle in parts beside curl, in turns, to storage in another process. */
export async function measureBundleUpload(): Promise<TurnsComparison> {
  const folder = mkdtempSync(join(tmpdir(), "bench-"));
  const storage = fork(new URL("storage-side.ts", import.meta.url));
  // Sends the size, then takes the next message as the answer. Replies carry nothing here that
  // ties them to a request, so calls must not overlap.
  const openUpload = async () => {
    storage.send(TOTAL_BYTES);
    return (await once(storage, "message"))[0] as SignedPart[];
  };
  try {
    // curl takes whole files.
    const filePath = join(folder, "bundle");
    // Each piece goes to a file of its own for curl and onto the end of the whole file for the
    // client. This matches the byte ranges only while the parts come in ascending order without
    // gaps.
    const partFiles = (await openUpload()).map(({ endByteExclusive, partNumber, startByte }) => {
      const content = randomBytes(endByteExclusive - startByte);
      writeFileSync(join(folder, String(partNumber)), content);
      appendFileSync(filePath, content);
      return join(folder, String(partNumber));
    });
    return await compareInTurns(
      RUNS,
      async () => {
        const parts = await openUpload();
        const sent = await uploadMultipartFileWithProgress({
          filePath,
          parts,
          totalBytes: TOTAL_BYTES,
          onPartComplete: async () => {},
          onProgress: () => {},
          // Relies on parts that are numbered from 1 and listed in order: part 3 is at index 2.
          refreshPartUploadUrl: async (partNumber) => parts[partNumber - 1]!.uploadUrl,
        });
        if (sent.length !== parts.length) throw new Error(`Storage has ${sent.length} parts.`);
      },
      async () => {
        const transfers = (await openUpload()).flatMap(({ uploadUrl }, index) => ["-T", partFiles[index]!, uploadUrl]);
        const options = ["--fail", "--no-progress-meter", "--parallel", "--parallel-max", "3"];
        const child = spawn("curl", [...options, ...transfers], { stdio: ["ignore", "ignore", "inherit"] });
        const [exitCode] = await once(child, "close");
        // `--fail` turns an HTTP error into a nonzero exit code, so a refused part ends the
        // benchmark instead of passing as a quick run.
        if (exitCode !== 0) throw new Error(`curl exited ${exitCode}.`);
      },
    );
  } finally {
    storage.disconnect();
    rmSync(folder, { recursive: true, force: true });
  }
}
