import { writeJsonFile } from "@orvane/forgebay-core/private-file";
import { appendMetaLogPatch } from "../codex-run/scan-log-files.ts";
import { serializeErrorLike } from "../diagnostic-text.ts";
import type { CategoryScan } from "./category-scan.ts";

export type StaleResumeReason =
  "codex_home_mismatch" | "execution_path_mismatch" | "missing_rollout_preflight" | "missing_rollout_runtime";

/** Logs what the client decides during the scan of one category, in the log of the current attempt. */
export interface CategoryScanLog {
  begin(metaLogPath: string, record: object): Promise<void>;
  /** Sets these properties of the log. Does nothing before the first attempt, which creates the log. */
  note(patch: object): Promise<void>;
  /** Logs why the agent can't go on in the thread of an earlier scan. */
  noteStaleResume(scan: CategoryScan, event: StaleResume): Promise<void>;
}

interface StaleResume {
  error?: unknown;
  reason: StaleResumeReason;
  staleThreadId: string;
}

export function createCategoryScanLog(): CategoryScanLog {
  const staleResume: object[] = [];
  let latestPath: string | null = null;
  return { begin, note, noteStaleResume };

  async function begin(metaLogPath: string, record: object): Promise<void> {
    latestPath = metaLogPath;
    await writeJsonFile(metaLogPath, { ...record, staleResume });
  }

  async function note(patch: object): Promise<void> {
    if (latestPath) await appendMetaLogPatch(latestPath, patch);
  }

  async function noteStaleResume(
    { codexAuthHome, proxyOptions, resumeThread }: CategoryScan,
    { error, ...event }: StaleResume,
  ): Promise<void> {
    staleResume.push({
      detectedAt: new Date().toISOString(),
      ...event,
      checkedCodexHome: codexAuthHome,
      error: error ? serializeErrorLike(error) : null,
      savedCodexHome: resumeThread?.codexHome,
      savedExecutionPath: resumeThread?.executionPath,
      activeExecutionPath: proxyOptions ? "proxy" : "direct",
    });
    await note({ staleResume });
  }
}
