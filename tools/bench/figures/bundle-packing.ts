/*
 * Compares the client's packing and encrypting of a folder with a shell pipeline that does similar
 * work. The files are written once into a temporary folder, then both sides take turns at reading
 * them and writing the same output path. compareWork also records the memory and the longest block
 * of the client's side, which runs in this process.
 */
import { spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createTarGz } from "../../../shared/initPrep/src/upload/packing/create-tar-gz.ts";
import { encryptBundle } from "../../../shared/initPrep/src/upload/packing/encrypt-bundle.ts";
import { compareWork } from "../compare-in-turns.ts";
import type { Figure } from "../figure.ts";

const RUNS = 5;
const FILES = 256;
const FILE_BYTES = 1024 ** 2;

export const bundlePacking: Figure = {
  name: "Packing and encrypting 256 MB",
  peer: "tar, gzip, openssl",
  aim: { ratio: 1 },
  async measure() {
    await using folder = await mkdtempDisposable(join(tmpdir(), "bench-"));
    const stagingRoot = join(folder.path, "staging");
    const outputPath = join(folder.path, "bundle.enc");
    mkdirSync(stagingRoot);
    // Every other file can't be compressed, like a repository's packed history; the rest shrinks as source code does.
    for (let file = 0; file < FILES; file += 1) {
      // Hex text has two characters per byte, so half the random bytes give a full 1 MiB again.
      // Each character carries only 4 bits, so such a file shrinks to about half.
      const content = randomBytes(file % 2 === 0 ? FILE_BYTES : FILE_BYTES / 2);
      writeFileSync(join(stagingRoot, `file-${file}`), file % 2 === 0 ? content : content.toString("hex"));
    }
    // Uses CTR, since `openssl enc` doesn't support the client's GCM.
    const encrypt = `openssl enc -aes-256-ctr -pbkdf2 -pass pass:bench -out "${outputPath}"`;
    const pipeline = `tar -cf - -C "${stagingRoot}" . | gzip | ${encrypt}`;
    return await compareWork(
      RUNS,
      async () => {
        const { encryptedSizeBytes } = await encryptBundle({ content: createTarGz({ stagingRoot }), outputPath });
        // The 128 random files alone keep their 128 MiB, so a smaller result means that content is
        // missing.
        if (encryptedSizeBytes < (FILES / 2) * FILE_BYTES) throw new Error(`Packed ${encryptedSizeBytes} bytes.`);
      },
      async () => {
        const child = spawn("sh", ["-c", pipeline], { stdio: ["ignore", "ignore", "inherit"] });
        await once(child, "close");
      },
    );
  },
};
