import { spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createTarGz } from "../../shared/initPrep/src/upload/packing/create-tar-gz.ts";
import { encryptBundle } from "../../shared/initPrep/src/upload/packing/encrypt-bundle.ts";
import { compareInTurns, type TurnsComparison } from "./compare-in-turns.ts";

const RUNS = 5;
const FILES = 256;
const FILE_BYTES = 1024 ** 2;

/** Making one encrypted file of a staged bundle beside the shell's way, in turns. openssl has no GCM there. */
export async function measureBundlePacking(): Promise<TurnsComparison> {
  const folder = mkdtempSync(join(tmpdir(), "bench-"));
  const stagingRoot = join(folder, "staging");
  const outputPath = join(folder, "bundle.enc");
  try {
    mkdirSync(stagingRoot);
    // Half of it is packed already, like a repository's history; the rest shrinks as source code does.
    for (let file = 0; file < FILES; file += 1) {
      const content = randomBytes(file % 2 === 0 ? FILE_BYTES : FILE_BYTES / 2);
      writeFileSync(join(stagingRoot, `file-${file}`), file % 2 === 0 ? content : content.toString("hex"));
    }
    const pipeline = `tar -cf - -C "${stagingRoot}" . | gzip | openssl enc -aes-256-ctr -pbkdf2 -pass pass:bench -out "${outputPath}"`;
    return await compareInTurns(
      RUNS,
      async () => {
        const { encryptedSizeBytes } = await encryptBundle({ content: createTarGz({ stagingRoot }), outputPath });
        if (encryptedSizeBytes < (FILES / 2) * FILE_BYTES) throw new Error(`Packed ${encryptedSizeBytes} bytes.`);
      },
      async () => {
        const child = spawn("sh", ["-c", pipeline], { stdio: ["ignore", "ignore", "inherit"] });
        await once(child, "close");
      },
    );
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
