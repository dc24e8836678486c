/*
 * Copies one transcript into the staging folder and returns its manifest entry. The original's
 * size and modification time are taken before and after each copy, and the copy counts only if
 * both are unchanged. Otherwise it is copied again, up to `MAX_COPIES` times in all. The hash is
 * computed from the copy, so it describes the staged bytes.
 */
import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { chmod, constants, copyFile, lstat, mkdir } from "node:fs/promises";
import { dirname, isAbsolute, join, posix } from "node:path";
import { readText } from "@orvane/forgebay-core/read-value";
import { isMissing } from "../../agent-config/scan/read-file-if-exists.ts";
import type { AgentThreadLocalFile } from "../agent-thread-history.ts";
import type { StagedThreadFile } from "./agent-thread-history-manifest.ts";
import { type InstallPlace, isRelativePath, readInstallPlace } from "./install-place.ts";

const PAYLOAD_ROOT = "agent-thread-history/payload";

/** A copied file, before the check whether the original has changed meanwhile. */
export interface ThreadFileCopy extends InstallPlace {
  archivePath: string;
  localPath: string;
}

/** An agent writes in bursts, so a later copy may succeed. */
const MAX_COPIES = 3;

/** Copies a transcript, and fails when its agent writes into it again and again. */
export async function stageThreadFile(
  file: AgentThreadLocalFile,
  {
    afterCopy = () => {},
    stagingRoot,
    threadLabel,
  }: {
    /**
     * Awaited after each copy and before the original is checked again, so a change that it makes
     * to the original leads to another copy.
     */
    afterCopy?: (copy: ThreadFileCopy) => Promise<void> | void;
    stagingRoot: string;
    /** The text by which the person knows the conversation. */
    threadLabel: string;
  },
): Promise<StagedThreadFile> {
  const localPath = readText(file.localPath);
  // Throws before anything is written if the path leads out of its target: `../x` is refused,
  // while `a/../b.jsonl` becomes `b.jsonl`.
  const place = readInstallPlace(file);
  const sourcePath = readText(file.sourcePath).replaceAll("\\", "/");
  const archivePath = posix.join(PAYLOAD_ROOT, place.installTarget, place.installPath);
  const copyPath = join(stagingRoot, archivePath);

  // Only a missing file gets advice for the person. Other errors pass through unchanged.
  let source = await requireSafeLocalFile(localPath).catch((error: unknown) => {
    if (!isMissing(error)) throw error;
    throw withUserMessage(
      error,
      `The conversation "${threadLabel}" was deleted or moved since it was found. Leave it out`,
    );
  });
  await mkdir(dirname(copyPath), { recursive: true, mode: 0o700 });
  for (let copies = 1; copies <= MAX_COPIES; copies += 1) {
    // Clones the file where the file system can, and otherwise copies its bytes. A further attempt
    // overwrites the previous copy.
    await copyFile(localPath, copyPath, constants.COPYFILE_FICLONE);
    await chmod(copyPath, 0o600).catch(() => {});
    await afterCopy({ archivePath, localPath, ...place });
    const sha256 = await sha256File(copyPath);
    const { size, mtimeNs } = await requireSafeLocalFile(localPath);
    if (size === source.size && mtimeNs === source.mtimeNs) {
      return {
        sourcePath: isRelativePath(sourcePath) ? sourcePath : place.installPath,
        archivePath,
        ...place,
        sizeBytes: Number(size),
        sha256,
      };
    }
    // The next copy is compared with the newest state. If a file grows from 100 to 120 bytes
    // during the first copy, the second succeeds if it stays at 120; compared with 100, it never
    // could.
    source = { size, mtimeNs };
  }
  throw withUserMessage(
    new Error(`Agent thread source changed while staging: ${localPath}`),
    `An agent is still writing to the conversation "${threadLabel}". Let it finish, or leave it out`,
  );
}

/**
 * Adds to the given error itself, which keeps its message and stack. The advice must come without
 * a full stop, because the sentence goes on here.
 */
function withUserMessage(error: unknown, advice: string): unknown {
  return Object.assign(error as Error, { userMessage: `${advice}, then prepare the bundle again.` });
}

/**
 * `lstat` doesn't follow symbolic links, so a link is refused as not being a file. The size limit
 * keeps the later `Number(size)` exact.
 */
async function requireSafeLocalFile(path: string): Promise<{ size: bigint; mtimeNs: bigint }> {
  if (!isAbsolute(path)) throw new Error("Agent thread source path must be absolute.");
  const info = await lstat(path, { bigint: true });
  if (!info.isFile()) throw new Error(`Agent thread source is not a file: ${path}`);
  if (info.size > Number.MAX_SAFE_INTEGER) throw new Error(`Agent thread source is too large: ${path}`);
  return info;
}

/**
 * Reads in chunks, so a long transcript needn't fit into memory.
 */
async function sha256File(path: string): Promise<string> {
  const hash = createHash("sha256");
  for await (const chunk of createReadStream(path)) hash.update(chunk);
  return hash.digest("hex");
}
