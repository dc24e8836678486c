/*
 * Wraps the scan of a category in a single retry for answers that broke off on the way. Other
 * errors, and all errors when the retry is off, go to the caller unchanged.
 */
import type { DesktopInitScanCategory } from "@orvane/forgebay-core/init-contract/scans";
import type { ScanOutput } from "@orvane/init-prep/plan/setup-plan";
import { isDesktopLocalCodexScanTransportInterruptedError } from "../scan-errors.ts";
import type { CategoryScan } from "./category-scan.ts";
import { runCategoryScan } from "./run-category-scan.ts";

/** Runs a scan. With `autoRetryTransportInterruptions`, runs it again if the model's answer broke off. */
export async function runCategoryScanWithImmediateTransportRetry<Category extends DesktopInitScanCategory>({
  autoRetryTransportInterruptions,
  ...scan
}: CategoryScan<Category> & { autoRetryTransportInterruptions: boolean }): Promise<ScanOutput<Category>> {
  try {
    // The `await` is needed: without it, a rejection would bypass this `catch`.
    return await runCategoryScan(scan);
  } catch (error) {
    if (!autoRetryTransportInterruptions || !isDesktopLocalCodexScanTransportInterruptedError(error)) throw error;
    await scan.onScanUpdate?.(scan.category, {
      status: "rescanning",
      outputPath: scan.outputPath,
      latestMessage: "Retrying interrupted setup scan.",
      error: null,
    });
    // Starts over with the same scan. A second failure goes to the caller, so there is no third
    // run.
    return runCategoryScan(scan);
  }
}
