import type { ForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import type { DesktopInitScanCategory, DesktopInitScanFocus } from "@orvane/forgebay-core/init-contract/scans";
import type { LocalPrepScanRow } from "../state/local-prep-state.ts";
import type { RedactedLocalPrepError } from "../state/redacted-error.ts";

/** Runs scans of one project side by side. The client implements this function; this package only declares it. */
export type LocalScanRunner = (request: LocalScanRequest) => Promise<LocalScanResult>;

export interface LocalScanRequest extends Partial<ScanExecution> {
  accountScope?: ForgebayAccountScope | null;
  /** Repeats a scan at once when its connection was interrupted. */
  autoRetryTransportInterruptions?: boolean;
  feedbackByCategory?: Partial<Record<DesktopInitScanCategory, string>>;
  homeDir?: string;
  isPackaged?: boolean;
  onCodexInstallingChange?: ((installing: boolean) => void) | null;
  /** Called with what changed in a scan's row. The runner awaits the result, except for progress messages. */
  onScanUpdate?: ((category: DesktopInitScanCategory, update: ScanStatusUpdate) => unknown) | null;
  /** Returns interrupted scans as failed even if no scan completed. By default, the runner then throws. */
  preserveInterruptedFailuresWithoutCompleted?: boolean;
  projectId: string;
  projectRepoRelPaths?: readonly string[];
  projectRootIsGitRepo?: boolean;
  /** Gets functions to stop or repeat scans while they run. Returns a function that withdraws them. */
  registerActiveRetryHandler?: ((controls: LocalScanControls) => () => void) | null;
  repoRoot: string;
  resumeThreadStatesByCategory?: Partial<Record<DesktopInitScanCategory, ResumeThreadState>>;
  scanCategories?: readonly DesktopInitScanCategory[];
  scanEnv?: NodeJS.ProcessEnv;
  scanFocus?: DesktopInitScanFocus;
  selectedProjectRootEntryRelPaths?: readonly string[];
  signal?: AbortSignal | null;
}

/** Doesn't list the completed scans: `onScanUpdate` has reported them. */
export interface LocalScanResult {
  failedScanCategories: { category: DesktopInitScanCategory; error: RedactedLocalPrepError }[];
}

/** What changed in the row of one scan. */
export type ScanStatusUpdate = Partial<Omit<LocalPrepScanRow, "category" | "updatedAt">>;

export type ResumeThreadState = Pick<LocalPrepScanRow, "codexHome" | "codexThreadId" | "executionPath">;

export interface LocalScanControls {
  enqueueRetry(categories: readonly DesktopInitScanCategory[]): Promise<void>;
  /** Resolves when the scan has ended. */
  stop(category: DesktopInitScanCategory): Promise<void>;
}

/** Whose sign-in the scans use: the person's own, or a token for the service's relay. */
export interface ScanExecution {
  codexAuthHome: string;
  executionPath: "direct" | "proxy";
  proxyOptions: ScanProxyOptions | null;
}

export interface ScanProxyOptions {
  relayBaseUrl: string;
  relayToken: string;
}
