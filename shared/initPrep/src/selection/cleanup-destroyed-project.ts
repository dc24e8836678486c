/*
 * Finds the local state folders that belong to a destroyed machine and deletes them, together with
 * the agent threads of their scans. The request is first turned into sets of names, and each
 * project folder is then tested against these: by its own name, or by the identity fields in up to
 * three JSON files inside it. One match is enough. Blank values are dropped from the sets, because
 * a field missing from a file reads as empty text and would otherwise match. A folder that can't
 * be deleted is reported in the result and doesn't stop the others.
 */
import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { normalizeAlias } from "@orvane/forgebay-core/alias-naming";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import {
  type DesktopInitProject,
  resolveDesktopInitLocalPrepStatePath,
  resolveDesktopInitProjectDir,
  resolveDesktopInitProjectsDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { OWNER_STAMP_FILE_NAME } from "@orvane/forgebay-core/legacy-state-migration";
import { readJsonRecord } from "@orvane/forgebay-core/read-json-record";
import { asRecord, readRecord, readText } from "@orvane/forgebay-core/read-value";
import { removeScanThreads } from "./remove-scan-threads.ts";

/** Identifies a destroyed machine and its project. State that matches any of these is deleted. */
export interface DestroyedProject {
  alias: string;
  aliases?: readonly string[];
  canonical?: string | null;
  canonicals?: readonly string[];
  projectFingerprint?: string | null;
  projectFingerprints?: readonly string[];
  /**
   * Compared with the name of the state folder, not with anything stored in it.
   */
  projectId?: string | null;
  projectIds?: readonly string[];
  providerInstanceId?: string | null;
  providerInstanceIds?: readonly string[];
}

export interface DestroyedProjectCleanup {
  /**
   * Stays true when `failedProjectDirs` has entries, so callers must look there for failures.
   */
  ok: true;
  /**
   * Counts folders from which something was deleted, including those that remain with just their
   * owner stamp.
   */
  removedProjectDirs: number;
  failedProjectDirs: { projectId: string; error: string }[];
}

/** Deletes what this computer keeps for a destroyed machine's project. The project's own folder stays as it is. */
export async function cleanupDestroyedDesktopProjectState({
  accountScope,
  homeDir,
  ...project
}: Pick<DesktopInitProject, "accountScope" | "homeDir"> & DestroyedProject): Promise<DestroyedProjectCleanup> {
  if (!readText(project.alias)) throw new Error("Destroyed desktop project cleanup requires an alias.");
  const isDestroyed = createIdentityTest(project);
  const place = { accountScope, homeDir };
  // A projects folder that can't be read counts as empty, so the cleanup then succeeds with
  // nothing removed.
  const entries = await readdir(resolveDesktopInitProjectsDir(place), { withFileTypes: true }).catch(() => []);
  const cleanup: DestroyedProjectCleanup = { ok: true, removedProjectDirs: 0, failedProjectDirs: [] };
  for (const entry of entries) {
    const candidate = { ...place, projectId: entry.name };
    // The type is tested first, so plain files and symbolic links are passed over without reading
    // anything through them.
    if (!entry.isDirectory() || !(await isDestroyed(candidate))) continue;
    try {
      // Must come before the state is deleted, since the scan logs in the project folder tell
      // which threads are its own. If this fails, the state stays and a later cleanup can find the
      // folder again.
      await removeScanThreads(candidate);
      if (await removeState(resolveDesktopInitProjectDir(candidate))) cleanup.removedProjectDirs += 1;
    } catch (error) {
      cleanup.failedProjectDirs.push({ projectId: entry.name, error: errorMessage(error) });
    }
  }
  return cleanup;
}

/** Keeps the owner stamp: without it, the migration would copy the project's state from before accounts again. */
async function removeState(projectDir: string): Promise<boolean> {
  const names = await readdir(projectDir);
  // With a stamp beside `box.json` and `desktop-init`, those two are deleted and the folder stays.
  // With the stamp alone, the list is empty and the result is false. Without a stamp, the folder
  // itself goes.
  const found = names.includes(OWNER_STAMP_FILE_NAME)
    ? names.filter((name) => name !== OWNER_STAMP_FILE_NAME).map((name) => join(projectDir, name))
    : [projectDir];
  // Retries, because a setup that is just ending may still write there.
  for (const path of found) await rm(path, { recursive: true, force: true, maxRetries: 5 });
  return found.length > 0;
}

function createIdentityTest(project: DestroyedProject) {
  const projectIds = collect(project.projectId, project.projectIds);
  // The keys must be those of `IDENTITY_FIELDS`, which index both this object and what
  // `readIdentity` returns. Aliases are normalized on both sides, the other names compared as they
  // were read.
  const names = {
    alias: collect(project.alias, project.aliases, normalizeAlias),
    canonical: collect(project.canonical, project.canonicals),
    fingerprint: collect(project.projectFingerprint, project.projectFingerprints),
    providerInstanceId: collect(project.providerInstanceId, project.providerInstanceIds),
  };
  return async function isDestroyed(candidate: DesktopInitProject): Promise<boolean> {
    if (projectIds.has(candidate.projectId)) return true;
    const projectDir = resolveDesktopInitProjectDir(candidate);
    const files = [
      join(projectDir, "box.json"),
      join(projectDir, "init-state.json"),
      resolveDesktopInitLocalPrepStatePath(candidate),
    ];
    for (const file of files) {
      const identity = await readIdentity(file);
      // A single equal field decides, even if others differ: alias "other" with canonical
      // "fgb-1-api" matches a request for that canonical name.
      if (IDENTITY_FIELDS.some((field) => names[field].has(identity[field]))) return true;
    }
    return false;
  };
}

const IDENTITY_FIELDS = ["alias", "canonical", "fingerprint", "providerInstanceId"] as const;

/** Fields that the file doesn't have are empty. */
async function readIdentity(path: string): Promise<Record<(typeof IDENTITY_FIELDS)[number], string>> {
  const file = (await readJsonRecord(path)) ?? {};
  const repo = readRecord(file.repo);
  const providerState = asRecord(file.providerState) ?? readRecord(readRecord(file.backendJob).providerState);
  // The first non-empty source wins. A file with its own alias "web" and the repo alias "api" is
  // known only as "web".
  return {
    alias: normalizeAlias(readText(file.alias) || readText(repo.alias)),
    canonical: readText(file.canonical),
    fingerprint: readText(file.fingerprint) || readText(repo.fingerprint),
    providerInstanceId:
      readText(file.providerInstanceId) || readText(file.sandboxId) || readText(providerState.providerInstanceId),
  };
}

function collect(
  value: unknown,
  further: readonly unknown[] = [],
  normalize: (text: string) => string = (text) => text,
): ReadonlySet<string> {
  // Blanks are filtered after normalizing, so that a name which normalizes to nothing is dropped
  // too. " API " with the further names "web" and "" gives "api" and "web".
  return new Set([value, ...further].map((name) => normalize(readText(name))).filter(Boolean));
}
