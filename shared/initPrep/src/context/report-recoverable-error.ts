import { describeError } from "@orvane/forgebay-core/describe-error";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";
import type { RedactedLocalPrepError } from "../state/redacted-error.ts";
import type { LocalWorkOperation } from "./active-local-work.ts";

/** Tells the client's developers about a failure that people can fix. Only the error's texts may name the project. */
export interface RecoverableErrorReport {
  operation: LocalWorkOperation;
  latestError: RedactedLocalPrepError | null;
  statePhase: string;
  repo: { hasOrigin: boolean; hasNormalizedOrigin: boolean; hasRepoRoot: boolean };
  selectedAgents: { codex: boolean; claudeCode: boolean };
  bundleOptions: { copyLocalChanges: boolean; includeDatabaseDumps: boolean; includeUntrackedArchives: boolean };
  approvedSetupPlan: Record<"databaseCopyCount" | "envFileCount" | "extraArtifactCount" | "secretFileCount", number>;
  upload: {
    isMultipart: boolean;
    partCount: number;
    completedPartCount: number;
    confirmedBytes: number;
    totalBytes: number | null;
  };
}

export type ReportRecoverableError = (report: RecoverableErrorReport) => unknown;

/** If reporting fails, that is only logged. */
export function reportRecoverableErrorBestEffort(
  report: ReportRecoverableError,
  operation: LocalWorkOperation,
  state: DesktopLocalPrepState,
): void {
  try {
    report(describeFailure(operation, state));
  } catch (error) {
    console.warn("[desktop-local-prep] recoverable error report failed", { operation, error: describeError(error) });
  }
}

function describeFailure(operation: LocalWorkOperation, state: DesktopLocalPrepState): RecoverableErrorReport {
  const { bundleOptions, repo, setupReviewState, upload } = state;
  const { multipartUpload } = upload;
  const plan = setupReviewState?.setupPlan;
  return {
    operation,
    latestError: state.latestError,
    statePhase: state.phase,
    repo: {
      hasOrigin: !!repo.origin,
      hasNormalizedOrigin: !!repo.normalizedOrigin,
      hasRepoRoot: !!repo.repoRoot,
    },
    selectedAgents: state.selectedAgents,
    bundleOptions: {
      copyLocalChanges: state.dirtyWorktree?.copyLocalChanges !== false,
      includeDatabaseDumps: bundleOptions.includeDatabaseDumps,
      includeUntrackedArchives: bundleOptions.includeUntrackedArchives,
    },
    approvedSetupPlan: {
      databaseCopyCount: plan?.databaseCopies.length ?? 0,
      envFileCount: plan?.envFiles.length ?? 0,
      extraArtifactCount: plan?.extraArtifacts.length ?? 0,
      secretFileCount: plan?.secretFiles.length ?? 0,
    },
    upload: {
      isMultipart: !!multipartUpload,
      partCount: multipartUpload?.parts.length ?? 0,
      completedPartCount: multipartUpload?.completedParts.length ?? 0,
      confirmedBytes: upload.confirmedBytes,
      totalBytes: upload.totalBytes,
    },
  };
}
