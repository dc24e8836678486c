import { join } from "node:path";
import type { DesktopInitScanCategory } from "@orvane/forgebay-core/init-contract/scans";
import { writeJsonFile } from "@orvane/forgebay-core/private-file";
import { readJsonRecord } from "@orvane/forgebay-core/read-json-record";

/** What messages and logs call a scan, and what the names of its logs begin with. */
export const CATEGORY_COPY: Readonly<Record<DesktopInitScanCategory, { kind: string; logPrefix: string }>> = {
  env_and_secrets: { kind: "local-setup-env-secrets-scan", logPrefix: "codex-local-setup-env-secrets-scan" },
  external_config: { kind: "local-setup-external-scan", logPrefix: "codex-local-setup-external-scan" },
  extra_artifacts: { kind: "local-setup-extra-artifacts-scan", logPrefix: "codex-local-setup-extra-artifacts-scan" },
  databases: { kind: "local-setup-databases-scan", logPrefix: "codex-local-setup-databases-scan" },
  services: { kind: "local-services-scan", logPrefix: "codex-local-services-scan" },
};

/** What one run leaves for whoever looks into a failure. The agent's reading is in there, secrets too. */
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

/** Replaces whole members. */
export async function appendMetaLogPatch(metaLogPath: string, patch: object): Promise<void> {
  await writeJsonFile(metaLogPath, { ...(await readJsonRecord(metaLogPath)), ...patch });
}
