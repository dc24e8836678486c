import { DESKTOP_INIT_SCAN_CATEGORIES } from "@orvane/forgebay-core/init-contract/scans";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import type { ScanBatches } from "../scans/scan-batches.ts";
import type { AnyLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import { createDesktopInitRequestValidationError } from "../state/request-validation-error.ts";
import { getSnapshot } from "./get-snapshot.ts";
import type { Sent, StopScanRequest } from "./requests.ts";

/** Stops one scan. The others go on. */
export function createStopLocalPrepScan({ batches }: { batches: ScanBatches }) {
  return async function stopLocalPrepScan(
    context: LocalPrepContext,
    { scanCategory }: Sent<StopScanRequest>,
  ): Promise<AnyLocalPrepSnapshot> {
    const category = DESKTOP_INIT_SCAN_CATEGORIES.find((known) => known === scanCategory);
    if (!category) throw createDesktopInitRequestValidationError("Choose a scan to stop.");
    await batches.stopScan(context, category);
    await context.requireState();
    // If a full disk kept the scan's end from being saved, the state still shows it as running. This repairs that.
    return getSnapshot(context, {});
  };
}
