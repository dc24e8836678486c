import {
  DEFAULT_DESKTOP_INIT_SCAN_FOCUS,
  DESKTOP_INIT_SCAN_CATEGORIES,
  DESKTOP_INIT_SCAN_FOCI,
} from "@orvane/forgebay-core/init-contract/scans";
import { asRecord, type JsonRecord, readChoice, readRecord, readText } from "@orvane/forgebay-core/read-value";
import {
  buildDirtyWorktreeState,
  createPathPreviewAccumulator,
  type DirtyWorktreeState,
  type PathPreviewAccumulator,
} from "../git/path-preview.ts";
import { normalizeRepo, type RepoIdentity } from "../project/repo-identity.ts";
import {
  createInitialScanState,
  createLocalPrepState,
  type DesktopLocalPrepState,
  LOCAL_PREP_SCAN_STATUSES,
  type LocalPrepScanState,
} from "./local-prep-state.ts";
import type { PreparedBundleRecord } from "./prepared-bundle.ts";

/** Reads a project's stored state. An older client may have written less into it, or left something unfinished. */
export function parseLocalPrepState(stored: Readonly<JsonRecord>, askedFor: RepoIdentity): DesktopLocalPrepState {
  const repo = readRepo(stored.repo, askedFor);
  const fresh = createLocalPrepState({
    dirtyWorktree: null,
    pendingBundleDataKeyPath: "",
    projectLayoutClaims: null,
    repo,
    selectedAgents: { codex: false, claudeCode: false },
    shallowRepoWarnings: [],
  });
  const takeRecord = <Field extends "bundleOptions" | "forkStartupScript" | "upload">(field: Field) => ({
    ...fresh[field],
    ...asRecord(stored[field]),
  });
  const takeList = <Field extends "shallowRepoWarnings" | "warnings">(field: Field) =>
    Array.isArray(stored[field]) ? stored[field] : fresh[field];
  return {
    ...fresh,
    ...stored,
    repo,
    scanFocus: readChoice(stored.scanFocus, DESKTOP_INIT_SCAN_FOCI, DEFAULT_DESKTOP_INIT_SCAN_FOCUS),
    scanState: readScanState(stored.scanState),
    dirtyWorktree: readDirtyWorktree(stored.dirtyWorktree),
    bundleOptions: takeRecord("bundleOptions"),
    forkStartupScript: takeRecord("forkStartupScript"),
    upload: takeRecord("upload"),
    warnings: takeList("warnings"),
    shallowRepoWarnings: takeList("shallowRepoWarnings"),
    // Drops a bundle without its folder, since it can't be sent.
    bundle: readText(readRecord(stored.bundle).stagingRoot) ? (stored.bundle as PreparedBundleRecord) : null,
  };
}

/** Uses the requested identity if the stored one is damaged, and always the requested id, under which the file lies. */
function readRepo(stored: unknown, askedFor: RepoIdentity): RepoIdentity {
  try {
    return normalizeRepo({ ...readRecord(stored), projectId: askedFor.projectId });
  } catch {
    return askedFor;
  }
}

function readScanState(stored: unknown): LocalPrepScanState {
  const rows = createInitialScanState();
  for (const category of DESKTOP_INIT_SCAN_CATEGORIES) {
    const row = readRecord(readRecord(stored)[category]);
    const status = readChoice(row.status, LOCAL_PREP_SCAN_STATUSES, "queued");
    rows[category] = { ...rows[category], ...row, category, status };
  }
  return rows;
}

/** Older states hold whole lists of paths instead of a summary. */
function readDirtyWorktree(value: unknown): DirtyWorktreeState | null {
  const stored = asRecord(value);
  if (!stored) return null;
  const summary = buildDirtyWorktreeState({
    copyLocalChanges: typeof stored.copyLocalChanges === "boolean" ? stored.copyLocalChanges : null,
    staged: summarize(stored.stagedPaths),
    unstaged: summarize(stored.unstagedPaths),
    untracked: summarize(stored.untrackedPaths),
  });
  return typeof stored.stagedPathCount === "number" ? { ...summary, ...stored } : summary;
}

function summarize(paths: unknown): PathPreviewAccumulator {
  const summary = createPathPreviewAccumulator();
  for (const path of Array.isArray(paths) ? paths : []) summary.add(path);
  return summary;
}
