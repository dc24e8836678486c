import { join } from "node:path";
import type { DesktopInitScanCategory } from "@orvane/forgebay-core/init-contract/scans";
import { writeJsonFile } from "@orvane/forgebay-core/private-file";
import { readJsonRecord } from "@orvane/forgebay-core/read-json-record";

/** Each scan's name in messages and logs, and the prefix of its log files. */
export const CATEGORY_COPY: Readonly<Record<DesktopInitScanCategory, { kind: string; logPrefix: string }>> = {
  env_and_secrets: { kind: "local-setup-env-secrets-scan", logPrefix: "codex-local-setup-env-secrets-scan" },
  external_config: { kind: "local-setup-external-scan", logPrefix: "codex-local-setup-external-scan" },
  extra_artifacts: { kind: "local-setup-extra-artifacts-scan", logPrefix: "codex-local-setup-extra-artifacts-scan" },
  databases: { kind: "local-setup-databases-scan", logPrefix: "codex-local-setup-databases-scan" },
  services: { kind: "local-services-scan", logPrefix: "codex-local-services-scan" },
};

/** The logs of one run, for finding out why it failed. They contain what the agent has read, also secrets. */
export interface ScanLogPaths {
  metaLogPath: string;
  stderrLogPath: string;
  stdoutLogPath: string;
}

export function createScanLogPaths({
  category,
  logDir,
}: {
  category: DesktopInitScanCategory;
  logDir: string;
}): ScanLogPaths & { attemptId: string } {
  const attemptId = `${CATEGORY_COPY[category].logPrefix}-${new Date().toISOString().replace(/[:.]/g, "-")}`;
  const path = join(logDir, attemptId);
  return {
    attemptId,
    metaLogPath: `${path}.meta.json`,
    stderrLogPath: `${path}.stderr.log`,
    stdoutLogPath: `${path}.jsonl`,
  };
}

/** Sets these properties of the log. Objects in them replace the old ones, and aren't merged. */
export async function appendMetaLogPatch(metaLogPath: string, patch: object): Promise<void> {
  await writeJsonFile(metaLogPath, { ...(await readJsonRecord(metaLogPath)), ...patch });
}
