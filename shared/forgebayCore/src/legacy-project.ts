import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { type AccountPlace, resolveForgebayAccountProjectDir } from "./account-paths.ts";
import { isRecord, type JsonRecord, readRecord } from "./read-value.ts";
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
  const [marker, init, prep] = await Promise.all([
    readFields(join(legacyProjectDir, "box.json")),
    readFields(join(legacyProjectDir, "init-state.json")),
    readFields(join(legacyProjectDir, "desktop-init", "desktop-prep-state.json")),
  ]);
  const steps = readRecord(init.steps);
  const prepJob = readRecord(prep.backendJob);
  const providerStates = [
    marker.providerState,
    readRecord(marker.backendJob).providerState,
    prep.providerState,
    prepJob.providerState,
  ];
  const providerState = providerStates.find(isRecord) ?? null;

  const canonical = firstText(marker.canonical, init.canonical);
  const isE2b = [marker.computeProvider, init.computeProvider, providerState?.provider].includes("e2b");
  const providerInstanceId = firstText(
    marker.providerInstanceId,
    marker.sandboxId,
    providerState?.providerInstanceId,
    providerState?.instanceId,
  );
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

/** A damaged file says as little as a missing one. */
async function readFields(path: string): Promise<JsonRecord> {
  try {
    return readRecord(JSON.parse(await readFile(path, "utf8")));
  } catch {
    return {};
  }
}

function firstText(...values: unknown[]): string | null {
  for (const value of values) {
    if (typeof value === "string" && value.trim()) return value.trim();
  }
  return null;
}
