import type { LocalPrepContext } from "../context/local-prep-context.ts";
import type { AnyLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import { initializeLocalPrep } from "./initialize-local-prep.ts";
import type { InitializeRequest, ScansRequest, Sent } from "./requests.ts";
import type { createRunLocalPrepScans } from "./run-local-prep-scans.ts";

/** Starts a project and runs all its scans. */
export function createRunLocalPrep({
  runLocalPrepScans,
}: {
  runLocalPrepScans: ReturnType<typeof createRunLocalPrepScans>;
}) {
  return async function runLocalPrep(
    context: LocalPrepContext,
    { scanCategories: _, ...request }: Sent<InitializeRequest & ScansRequest>,
  ): Promise<AnyLocalPrepSnapshot> {
    const started = await initializeLocalPrep(context, request);
    return started.phase === "local_scan_pending" ? runLocalPrepScans(context, request) : started;
  };
}
