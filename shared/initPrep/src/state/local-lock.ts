import { mkdir, rm, rmdir, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { createTurns } from "@orvane/forgebay-core/create-turns";
import { inFileTurn } from "@orvane/forgebay-core/in-file-turn";
import { DESKTOP_INIT_CONTRACT_VERSION } from "@orvane/forgebay-core/init-contract/contract-version";
import {
  type DesktopInitProject,
  resolveDesktopInitLocalLockPath,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { isProcessId } from "@orvane/forgebay-core/is-process-running";
import { linkIfFree } from "@orvane/forgebay-core/link-if-free";
import { PRIVATE_FILE, readFileIfPresent } from "@orvane/forgebay-core/private-file";
import { type JsonRecord, readRecord } from "@orvane/forgebay-core/read-value";
import { nameTemporary } from "@orvane/forgebay-core/replace-file";
import { isLockHolderRunning } from "../selection/is-lock-holder-running.ts";

/** How many operations of this process hold each lock file. */
const holders = new Map<string, number>();
const turns = createTurns();

export interface LocalLockOptions extends DesktopInitProject {
  repoRoot: string;
  /** Returns null if any process has the lock, even this one. */
  skipIfHeld?: boolean;
  /** Succeeds even if the lock file can't be written, unless another program holds the lock. */
  isFileOptional?: boolean;
}

/**
 * Locks a project's init against other programs, and returns the lock file's path. Operations of this process share the
 * lock: each has to release it once, and the last release deletes the file.
 */
export function acquireLocalLock({
  repoRoot,
  isFileOptional = false,
  skipIfHeld = false,
  ...project
}: LocalLockOptions): Promise<string | null> {
  return turns.take(async () => {
    const path = resolveDesktopInitLocalLockPath(project);
    const count = holders.get(path) ?? 0;
    if (skipIfHeld && count > 0) return null;
    if (count === 0) {
      const holder = await createLock(path, repoRoot).catch(async (error: unknown) => {
        if (!isFileOptional) throw error;
        return findOtherHolder(await readFileIfPresent(path));
      });
      if (holder !== null) {
        if (skipIfHeld) return null;
        throw new Error(`Desktop init is already running for this project (pid ${holder}).`);
      }
    }
    holders.set(path, count + 1);
    return path;
  });
}

export function releaseLocalLock(project: DesktopInitProject): Promise<void> {
  return turns.take(async () => {
    const path = resolveDesktopInitLocalLockPath(project);
    const count = holders.get(path) ?? 0;
    if (count > 1) holders.set(path, count - 1);
    else {
      holders.delete(path);
      if (readLock(await readFileIfPresent(path)).pid === process.pid) await rm(path, { force: true });
      // Deletes the folder if it is empty, as after a refused start.
      await rmdir(dirname(path)).catch(() => {});
    }
  });
}

/** Null if this process has the lock now, else the id of the process that has it. */
async function createLock(path: string, repoRoot: string): Promise<number | null> {
  const draft = nameTemporary(path);
  await mkdir(dirname(path), { recursive: true, mode: PRIVATE_FILE.folderMode });
  try {
    await writeFile(draft, describeThisProcess(repoRoot), { flag: "wx", mode: PRIVATE_FILE.mode });
    // Linked in one step with its content: other programs would treat an empty lock as abandoned.
    while (!(await linkIfFree(draft, path))) {
      const found = await readFileIfPresent(path);
      const holder = await findOtherHolder(found);
      if (holder !== null) return holder;
      if (found) await removeAbandoned(path, found);
    }
    return null;
  } finally {
    await rm(draft, { force: true });
  }
}

/** Checks the content again: another program may have removed the abandoned lock first, and created its own. */
function removeAbandoned(path: string, abandoned: Buffer): Promise<void> {
  return inFileTurn(`${path}.turn`, async () => {
    if ((await readFileIfPresent(path))?.equals(abandoned)) await rm(path);
  });
}

async function findOtherHolder(file: Buffer | null): Promise<number | null> {
  const lock = readLock(file);
  // A lock with our own process id that nobody here holds is left from an earlier run.
  return isProcessId(lock.pid) && lock.pid !== process.pid && (await isLockHolderRunning(lock)) ? lock.pid : null;
}

/** Empty for a missing or damaged lock. */
function readLock(file: Buffer | null): Readonly<JsonRecord> {
  try {
    return readRecord(JSON.parse(String(file)));
  } catch {
    return {};
  }
}

function describeThisProcess(repoRoot: string): string {
  const lock = {
    version: DESKTOP_INIT_CONTRACT_VERSION,
    surface: "desktop",
    pid: process.pid,
    processIdentity: process.execPath,
    cwd: repoRoot,
    action: "local_prep",
    args: [],
    startedAt: new Date().toISOString(),
  };
  return `${JSON.stringify(lock, null, 2)}\n`;
}
