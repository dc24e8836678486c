/*
 * Collects the setups on this computer that were begun and haven't ended, by walking the project
 * folders of one account. Each state file passes a cheap look at its first bytes before it is
 * parsed in full, and a setup is dropped once it proves ended, unreadable or without its folder.
 * The quick look can only rule a setup out: whenever it is unsure, the full read decides.
 */
import { open, readdir } from "node:fs/promises";
import { compareTexts } from "@orvane/forgebay-core/compare-texts";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import {
  type DesktopInitProject,
  resolveDesktopInitLocalPrepStatePath,
  resolveDesktopInitProjectsDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import type { ProcessProbe } from "@orvane/forgebay-core/is-process-running";
import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import { normalizeRepo, type RepoIdentity } from "../project/repo-identity.ts";
import { type LocalLocks, readLocalLocks } from "./local-locks.ts";
import { readLocalPrepStateRecord } from "./local-prep-summary.ts";

/** A setup that was begun on this computer and hasn't ended. */
export interface InProgressLocalSetup {
  currentMessage: string | null;
  localLockStatus: LocalLocks["status"];
  phase: string;
  repo: RepoIdentity;
  /**
   * Decides the order of the list. Setups without it come last.
   */
  updatedAt: string | null;
  uploadStatus: string | null;
}

const ENDED_PHASES = ["complete", "destroyed"];
/**
 * Needs to cover just the opening version and phase. If the phase lies further in, the file is
 * parsed in full.
 */
const HEAD_BYTES = 128;

/** Lists the latest setup first. Only reads local state. */
export async function listInProgressLocalSetups({
  processProbe,
  ...place
}: Pick<DesktopInitProject, "accountScope" | "homeDir"> & { processProbe?: ProcessProbe }): Promise<
  InProgressLocalSetup[]
> {
  const entries = await readdir(resolveDesktopInitProjectsDir(place), { withFileTypes: true }).catch(
    (error: NodeJS.ErrnoException) => {
      // Before the first setup there is no such folder. Other errors are passed on, so that an
      // unreadable folder isn't taken for an empty one.
      if (error.code === "ENOENT") return [];
      throw error;
    },
  );
  const setups: InProgressLocalSetup[] = [];
  // One after the other, to save memory: a state file may list thousands of conversations.
  for (const { name } of entries.filter((entry) => entry.isDirectory())) {
    const project = { ...place, projectId: name };
    const setup = (await beginsAsEnded(project)) ? null : await readInProgressSetup(project, processProbe);
    if (setup) setups.push(setup);
  }
  return setups.sort((a, b) => compareTexts(b.updatedAt ?? "", a.updatedAt ?? ""));
}

/** Most setups have ended. Reading their phase from the start of the file saves parsing all of it. */
async function beginsAsEnded(project: DesktopInitProject): Promise<boolean> {
  const file = await open(resolveDesktopInitLocalPrepStatePath(project)).catch(() => null);
  if (!file) return false;
  try {
    const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(HEAD_BYTES) });
    // Expects the version and then the phase at the very start, each with a space after the colon,
    // as in `{ "version": 3, "phase": "complete"`. Other layouts, such as compact JSON, leave the
    // phase empty and lead to the full read. Latin-1 maps each byte to one character, so a cut
    // through a longer character does no harm.
    const [, phase = ""] =
      /^\{\s*"version": \d+,\s*"phase": "(\w+)"/.exec(buffer.toString("latin1", 0, bytesRead)) ?? [];
    return ENDED_PHASES.includes(phase);
  } finally {
    await file.close();
  }
}

async function readInProgressSetup(
  project: DesktopInitProject,
  processProbe: ProcessProbe | undefined,
): Promise<InProgressLocalSetup | null> {
  const { parsed: state, summary } = await readLocalPrepStateRecord(project);
  const phase = readText(state?.phase);
  // Both phases count: a state still at "uploading_bundle" has ended if its backend job is
  // "complete".
  if (
    !state ||
    !phase ||
    [phase, readText(readRecord(state.backendJob).phase)].some((it) => ENDED_PHASES.includes(it))
  ) {
    return null;
  }
  // The folder name replaces the stored project id, so that the listed id is the one under which
  // the state is found.
  const repo = readRepo({ ...readRecord(state.repo), projectId: project.projectId });
  if (!repo || !(await exists(repo.repoRoot))) return null;
  // Read last, so that locks are looked up only for setups that will be listed.
  const { status } = await readLocalLocks(project, processProbe);
  const { updatedAt, uploadStatus } = summary;
  const currentMessage = readText(state.currentMessage) || null;
  return { currentMessage, localLockStatus: status, phase, repo, updatedAt, uploadStatus };
}

/** Null when the stored record names no project. */
function readRepo(stored: object): RepoIdentity | null {
  try {
    return normalizeRepo(stored);
  } catch {
    return null;
  }
}
