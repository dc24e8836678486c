import { createHash } from "node:crypto";
import { lstat, readdir, readFile, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import { isDesktopInitEnvStagingId } from "@orvane/forgebay-core/init-contract/project-init-paths";
import { ensurePrivateFolder, writePrivateFile } from "@orvane/forgebay-core/private-file";
import { removeTemporaries } from "@orvane/forgebay-core/replace-file";

/** A private copy of one of the person's files. People edit it instead of the original, and the bundle takes it. */
export interface EditableSetupFile {
  id: string;
  kind: EditableSetupFileKind;
  /** Where the client keeps all such copies of this project. */
  stagingDir: string;
}

const SUFFIXES = { env: ".env", shell_rc: ".shellrc", file: ".file" };
export type EditableSetupFileKind = keyof typeof SUFFIXES;

export const EDITABLE_SETUP_FILE_MAX_BYTES = 1024 * 1024;

/** Gives a file the same id each time, so that there is only one copy of it in each namespace. */
export function deriveEditableSetupFileStagingId({
  namespace,
  sourcePath,
}: {
  namespace: string;
  sourcePath: string;
}): string {
  return createHash("sha256").update(`${namespace}\0${sourcePath}`).digest("hex").slice(0, 32);
}

export function resolveEditableSetupFileStagingPath({ id, kind, stagingDir }: EditableSetupFile): string {
  if (!isDesktopInitEnvStagingId(id)) throw new Error(`Invalid editable setup file staging id: ${id}`);
  if (!Object.hasOwn(SUFFIXES, kind)) throw new Error(`Unknown editable setup file kind: ${kind}`);
  return join(stagingDir, id + SUFFIXES[kind]);
}

/**
 * Makes sure that there is a copy. False when the source can't be edited as a text, or is gone. Follows a link: many
 * people keep such files in a repository of their own, and a link in their place.
 */
export async function snapshotEditableSetupFile({
  force = false,
  sourcePath,
  ...file
}: EditableSetupFile & {
  sourcePath: string;
  /** Replaces a copy that exists already, even if the person has edited it. */
  force?: boolean;
}): Promise<boolean> {
  const path = resolveEditableSetupFileStagingPath(file);
  if (!force && (await exists(path))) return true;
  if (!(await isEditable(sourcePath))) return false;
  // Copied as bytes: an old encoding would not survive as text.
  const content = await readFile(sourcePath);
  if (isTooLarge(content.toString())) return false;
  await writeCopy(file, content);
  return true;
}

export function readEditableSetupFileContents(file: EditableSetupFile): Promise<string> {
  return readFile(resolveEditableSetupFileStagingPath(file), "utf8");
}

export async function writeEditableSetupFileContents({
  content,
  ...file
}: EditableSetupFile & { content: string }): Promise<void> {
  if (typeof content !== "string") throw new Error("Editable setup file content must be a string.");
  if (isTooLarge(content)) throw new Error("Editable setup file content exceeds the maximum size.");
  await writeCopy(file, content);
}

export async function deleteEditableSetupFile(file: EditableSetupFile): Promise<void> {
  await removeCopy(resolveEditableSetupFileStagingPath(file));
}

/** Deletes all copies of one kind, except those in `keepIds` and those written later. */
export async function pruneEditableSetupFilesByKind({
  keepIds = [],
  kind,
  stagingDir,
  writtenBefore = Number.POSITIVE_INFINITY,
}: Pick<EditableSetupFile, "kind" | "stagingDir"> & {
  keepIds?: readonly string[];
  /** A time as of `Date.now()`. Copies written later stay: the person may edit them while a scan runs. */
  writtenBefore?: number;
}): Promise<void> {
  const names = await readdir(stagingDir).catch((error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT") return [];
    throw error;
  });
  const kept = new Set(keepIds.map((id) => id + SUFFIXES[kind]));
  const candidates = names.filter((name) => name.endsWith(SUFFIXES[kind]) && !kept.has(name));
  await Promise.all(
    candidates.map(async (name) => {
      const path = join(stagingDir, name);
      const info = await lstat(path).catch(() => null);
      if (info && info.mtimeMs < writtenBefore) await removeCopy(path);
    }),
  );
}

async function isEditable(sourcePath: string): Promise<boolean> {
  const info = await stat(sourcePath).catch((error: NodeJS.ErrnoException) => {
    // ELOOP stands for links that lead to each other.
    if (error.code === "ENOENT" || error.code === "ENOTDIR" || error.code === "ELOOP") return null;
    throw error;
  });
  return !!info?.isFile() && info.size <= EDITABLE_SETUP_FILE_MAX_BYTES;
}

function isTooLarge(content: string): boolean {
  return Buffer.byteLength(content) > EDITABLE_SETUP_FILE_MAX_BYTES;
}

async function writeCopy(file: EditableSetupFile, content: string | Uint8Array): Promise<void> {
  const path = resolveEditableSetupFileStagingPath(file);
  await ensurePrivateFolder(file.stagingDir);
  // Written as a whole: a bundle may be reading it right now.
  await writePrivateFile(path, content);
}

/** Deletes a copy, and the temporary files of a client that ended while it was writing the copy. */
async function removeCopy(path: string): Promise<void> {
  await rm(path, { force: true });
  await removeTemporaries(path);
}
