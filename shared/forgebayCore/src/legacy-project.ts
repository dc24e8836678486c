/*
 * Gathers what is known of a project from the JSON files in its old state folder, before it is
 * assigned to an account. The three files are read together, and each value is taken from the
 * first place that has a usable one, with box.json ahead of the others. The result holds the old
 * and the new folder, and remoteBacked, which tells whether the project may have a machine.
 * Nothing is written here.
 */
import { join } from "node:path";
import { type AccountPlace, resolveForgebayAccountProjectDir } from "./account-paths.ts";
import { readJsonRecord } from "./read-json-record.ts";
import { isRecord, readRecord } from "./read-value.ts";
import { resolveForgebayProjectDir } from "./state-directory.ts";

/** A project whose state belongs to no account yet. */
export interface ProjectCandidate {
  projectId: string;
  legacyProjectDir: string;
  accountProjectDir: string;
  fingerprint: string | null;
  alias: string | null;
  canonical: string | null;
  computeProvider: "e2b" | null;
  providerInstanceId: string | null;
  providerState: Record<string, unknown> | null;
  /** Whether the project may have a machine on the service. */
  remoteBacked: boolean;
}

export async function buildProjectCandidate(projectId: string, place: AccountPlace): Promise<ProjectCandidate> {
  const legacyProjectDir = resolveForgebayProjectDir(projectId, place.homeDir);
  // A null result becomes an empty record, so the lookups below find nothing instead of throwing.
  const readFields = async (name: string) => (await readJsonRecord(join(legacyProjectDir, name))) ?? {};
  const [marker, init, prep] = await Promise.all([
    readFields("box.json"),
    readFields("init-state.json"),
    readFields("desktop-init/desktop-prep-state.json"),
  ]);
  const steps = readRecord(init.steps);
  const prepJob = readRecord(prep.backendJob);
  const providerStates = [
    marker.providerState,
    readRecord(marker.backendJob).providerState,
    prep.providerState,
    prepJob.providerState,
  ];
  // The first record wins as a whole. Fields that it lacks aren't filled in from the later ones.
  const providerState = providerStates.find(isRecord) ?? null;

  const canonical = firstText(marker.canonical, init.canonical);
  // Compares exactly: "E2B" in capitals doesn't count.
  const isE2b = [marker.computeProvider, init.computeProvider, providerState?.provider].includes("e2b");
  const providerInstanceId = firstText(
    marker.providerInstanceId,
    marker.sandboxId,
    providerState?.providerInstanceId,
    providerState?.instanceId,
  );
  // A single sign is enough for remoteBacked: an init state with nothing but steps.instanceCreated
  // set to true yields true, although canonical and providerInstanceId are null. It is false only
  // when all the signs are absent.
  return {
    projectId,
    legacyProjectDir,
    accountProjectDir: resolveForgebayAccountProjectDir({ ...place, projectId }),
    fingerprint: firstText(marker.fingerprint, init.fingerprint, prep.fingerprint),
    alias: firstText(marker.alias, init.alias, readRecord(marker.repo).alias)?.toLowerCase() ?? null,
    canonical,
    computeProvider: isE2b ? "e2b" : null,
    providerInstanceId,
    providerState,
    remoteBacked:
      canonical !== null ||
      providerInstanceId !== null ||
      isE2b ||
      steps.instanceCreated === true ||
      steps.registrySynced === true ||
      firstText(init.instanceCreateStartedAt) !== null ||
      isRecord(init.checkpoints) ||
      firstText(prepJob.jobId) !== null,
  };
}

/**
 * Skips values that aren't strings and blank ones, and trims the one it returns: for 5, " " and "
 * x " that is "x".
 */
function firstText(...values: unknown[]): string | null {
  for (const value of values) {
    if (typeof value === "string" && value.trim()) return value.trim();
  }
  return null;
}
