/*
 * Copies projects, the registry, SSH files and Codex files from the state folder that has no
 * account into the folder of one account. Projects go first, one after another: each becomes a
 * candidate, is checked against the account's folder and, if it has a remote side, put to the
 * caller's validator before it is copied and stamped. The registry and the two shared folders
 * follow, and are left alone when another account already has an entry of that name. Refusals are
 * returned as reasons in the result, while an error thrown by the validator ends the run.
 */
import { readdir, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import {
  ensureForgebayAccountDir,
  type ForgebayAccountScope,
  resolveForgebayAccountCodexDir,
  resolveForgebayAccountRegistryPath,
  resolveForgebayAccountSshDir,
} from "./account-scope.ts";
import { copyDirectoryIfMissing, copyFileIfMissing, exists, isDirectory } from "./copy-if-missing.ts";
import { buildProjectCandidate, type ProjectCandidate } from "./legacy-project.ts";
import { isProjectId, resolveForgebayDir, resolveForgebayProjectsDir } from "./state-directory.ts";

/** Marks a project's folder that was copied into an account. While that copy exists, the project isn't copied again. */
export const OWNER_STAMP_FILE_NAME = "account-owner.json";

/**
 * A refusal without a reason, or with an empty one, is reported as "project_not_validated".
 */
export type MigrationDecision = { migrate: true } | { migrate: false; reason?: string };

export interface LegacyStateMigration {
  accountScope: ForgebayAccountScope;
  homeDir?: string;
  /** The projects to copy; by default, all. */
  projectIds?: readonly string[];
  /** Decides about copying projects that may have a machine on the service. Without it, these aren't copied. */
  validateProject?: (candidate: ProjectCandidate) => Promise<boolean | MigrationDecision>;
  /**
   * Off when omitted, unlike the two flags below, which are on.
   */
  migrateRegistry?: boolean;
  migrateSsh?: boolean;
  migrateCodex?: boolean;
}

/**
 * `migrated` is true exactly when `skippedReason` is null.
 */
export interface ProjectMigrationOutcome {
  projectId: string;
  migrated: boolean;
  skippedReason: string | null;
  remoteBacked: boolean;
}

/**
 * A false flag doesn't tell whether the step was switched off, another account has the entry, or
 * the copy helper copied nothing.
 */
export interface LegacyStateMigrationResult {
  projects: ProjectMigrationOutcome[];
  registryMigrated: boolean;
  sshMigrated: boolean;
  codexMigrated: boolean;
}

/**
 * Copies state that belongs to no account into the signed-in account's folder. The originals stay, nothing in the
 * account is overwritten, and the first account to come gets the keys and the installed tools.
 */
export async function migrateLegacyForgebayLocalState(
  migration: LegacyStateMigration,
): Promise<LegacyStateMigrationResult> {
  const { homeDir, migrateCodex = true, migrateRegistry = false, migrateSsh = true } = migration;
  // Has to come first: the folder is the staging place for the copies below, and its parent is
  // searched for other accounts.
  const accountDir = await ensureForgebayAccountDir(migration);
  const stateDir = resolveForgebayDir(homeDir);

  const projects: ProjectMigrationOutcome[] = [];
  for (const projectId of await listLegacyProjectIds(migration)) {
    const candidate = await buildProjectCandidate(projectId, migration);
    // An id without a legacy folder gets no entry in the result, not even as skipped.
    if (!(await isDirectory(candidate.legacyProjectDir))) continue;
    const skippedReason = await migrateProject(candidate, accountDir, migration);
    const { remoteBacked } = candidate;
    projects.push({ projectId, migrated: skippedReason === null, skippedReason, remoteBacked });
  }

  // The legacy folder and the account's folder share their last name, so the destination alone
  // tells what to copy and what to look for in other accounts.
  const copyFolder = async (destination: string) =>
    !(await otherAccountHasScopedPath(accountDir, basename(destination))) &&
    copyDirectoryIfMissing({ source: join(stateDir, basename(destination)), destination, stagingDir: accountDir });
  const registryPath = resolveForgebayAccountRegistryPath(migration);
  return {
    projects,
    registryMigrated:
      migrateRegistry &&
      !(await otherAccountHasScopedPath(accountDir, basename(registryPath))) &&
      (await copyFileIfMissing(join(stateDir, "registry.json"), registryPath)),
    sshMigrated: migrateSsh && (await copyFolder(resolveForgebayAccountSshDir(migration))),
    codexMigrated: migrateCodex && (await copyFolder(resolveForgebayAccountCodexDir(migration))),
  };
}

/** Copies a project and returns null, or returns why it wasn't copied. */
async function migrateProject(
  candidate: ProjectCandidate,
  accountDir: string,
  { accountScope, validateProject }: LegacyStateMigration,
): Promise<string | null> {
  const { accountProjectDir, legacyProjectDir } = candidate;
  // Tested before the validator is asked, so a project that is already there costs no call to it.
  if (await isDirectory(accountProjectDir)) return "account_project_already_exists";
  const decision = await resolveMigrationDecision(candidate, validateProject);
  if (!decision.migrate) return decision.reason || "project_not_validated";
  const copied = await copyDirectoryIfMissing({
    source: legacyProjectDir,
    destination: accountProjectDir,
    stagingDir: accountDir,
    // The stamp goes into the folder that the copy helper hands over, and names the legacy folder
    // as its origin.
    complete: (copy) => writeOwnerStamp(copy, accountScope, legacyProjectDir),
  });
  if (copied) return null;
  // The helper's false doesn't say why, so the destination is looked at again: if it is there now,
  // it appeared after the first test.
  return (await isDirectory(accountProjectDir)) ? "account_project_already_exists" : "legacy_project_missing";
}

/**
 * Turns the validator's two forms of answer into one. A project without a remote side passes
 * unasked; a plain false gets a fixed reason, and an object is passed on with its own reason or
 * none.
 */
async function resolveMigrationDecision(
  candidate: ProjectCandidate,
  validateProject: LegacyStateMigration["validateProject"],
): Promise<MigrationDecision> {
  if (!candidate.remoteBacked) return { migrate: true };
  if (!validateProject) return { migrate: false, reason: "remote_backed_project_requires_validation" };
  const decision = await validateProject(candidate);
  if (typeof decision !== "boolean") return decision;
  return decision ? { migrate: true } : { migrate: false, reason: "remote_backed_project_not_validated" };
}

async function writeOwnerStamp(folder: string, scope: ForgebayAccountScope, migratedFrom: string): Promise<void> {
  const { ownerKey, accountKey, namespace } = scope;
  const migratedAt = new Date().toISOString();
  const stamp = { version: 1, ownerKey, accountKey, namespace, migratedFrom, migratedAt };
  // The mode lets only the owner read and write, and applies only when this call creates the file.
  await writeFile(join(folder, OWNER_STAMP_FILE_NAME), JSON.stringify(stamp, null, 2), { mode: 0o600 });
}

async function listLegacyProjectIds({ homeDir, projectIds }: LegacyStateMigration): Promise<string[]> {
  // Trimming comes before the Set, so " a" and "a" become one id. Ids that fail the test are
  // dropped silently, and an empty list means no projects, not all.
  if (projectIds) return [...new Set(projectIds.map((id) => id.trim()))].filter(isProjectId);
  // A folder that can't be read counts as empty, so a machine without old projects isn't an error.
  const entries = await readdir(resolveForgebayProjectsDir(homeDir), { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory()).map((entry) => entry.name);
}

/**
 * Looks through the siblings of the account's folder and stops at the first that has the entry. If
 * the parent can't be read, the answer is no.
 */
async function otherAccountHasScopedPath(accountDir: string, name: string): Promise<boolean> {
  const accountsDir = dirname(accountDir);
  for (const other of await readdir(accountsDir).catch(() => [])) {
    if (other !== basename(accountDir) && (await exists(join(accountsDir, other, name)))) return true;
  }
  return false;
}
