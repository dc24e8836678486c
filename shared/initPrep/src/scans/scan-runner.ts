import type { ForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import type { DesktopInitScanCategory, DesktopInitScanFocus } from "@orvane/forgebay-core/init-contract/scans";
import type { LocalPrepScanRow } from "../state/local-prep-state.ts";
import type { RedactedLocalPrepError } from "../state/redacted-error.ts";

/** Runs scans of one project side by side. The client provides it; this package only says what it asks for. */
export type LocalScanRunner = (request: LocalScanRequest) => Promise<LocalScanResult>;

export interface LocalScanRequest extends Partial<ScanExecution> {
  accountScope?: ForgebayAccountScope | null;
  /** Repeats a scan at once when its connection was interrupted. */
  autoRetryTransportInterruptions?: boolean;
  feedbackByCategory?: Partial<Record<DesktopInitScanCategory, string>>;
  homeDir?: string;
  isPackaged?: boolean;
  onCodexInstallingChange?: ((installing: boolean) => void) | null;
  /** The scans wait for it where order matters. */
  onScanUpdate?: ((category: DesktopInitScanCategory, update: ScanStatusUpdate) => unknown) | null;
  /** Resolves with what failed, even when no scan completed. */
  preserveInterruptedFailuresWithoutCompleted?: boolean;
  projectId: string;
  projectRepoRelPaths?: readonly string[];
  projectRootIsGitRepo?: boolean;
  /** Hears how to stop or repeat a scan while they run, and returns what withdraws that. */
  registerActiveRetryHandler?: ((controls: LocalScanControls) => () => void) | null;
  repoRoot: string;
  resumeThreadStatesByCategory?: Partial<Record<DesktopInitScanCategory, ResumeThreadState>>;
  scanCategories?: readonly DesktopInitScanCategory[];
  scanEnv?: NodeJS.ProcessEnv;
  scanFocus?: DesktopInitScanFocus;
  selectedProjectRootEntryRelPaths?: readonly string[];
  signal?: AbortSignal | null;
}

/** What completed has told so by its updates. */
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
