/*
 * Describes the scan of one category: what to scan, with which account and environment, and where
 * its result and logs go. The same object goes through the retries, the choice of a thread and
 * each attempt.
 */
import type { DesktopInitCodexScanAssetPaths } from "@orvane/forgebay-core/init-contract/scan-assets";
import type { DesktopInitScanCategory, DesktopInitScanFocus } from "@orvane/forgebay-core/init-contract/scans";
import type { LocalScanRequest, ResumeThreadState, ScanProxyOptions } from "@orvane/init-prep/scans/scan-runner";
import type { ScanProjectLayout } from "../build-focused-scan-prompt.ts";

export interface CategoryScan<Category extends DesktopInitScanCategory = DesktopInitScanCategory>
  extends ScanProjectLayout {
  assetPaths: Readonly<Record<DesktopInitScanCategory, DesktopInitCodexScanAssetPaths>>;
  category: Category;
  /** The `CODEX_HOME` of this batch. */
  codexAuthHome: string;
  /** What the user found missing in an earlier result. */
  feedback?: string | null;
  logDir: string;
  managedCodexEntryPath: string | null;
  onScanUpdate?: LocalScanRequest["onScanUpdate"];
  outputPath: string;
  projectId: string;
  /**
   * Null means that the agent runs in "direct" mode, otherwise "proxy". A thread saved under the
   * other mode isn't resumed.
   */
  proxyOptions: ScanProxyOptions | null;
  repoRoot: string;
  /** The thread of the agent's earlier scan. */
  resumeThread?: ResumeThreadState | null;
  scanEnv: NodeJS.ProcessEnv;
  scanFocus: DesktopInitScanFocus;
  signal?: AbortSignal | null;
}
