import { readText } from "@orvane/forgebay-core/read-value";
import type { DesktopLocalPrepState, LocalPrepPhase } from "./local-prep-state.ts";

const FROZEN_PHASES: readonly LocalPrepPhase[] = ["uploading_bundle", "remote_provisioning", "complete"];

/** Throws once an upload has started: from then on, the bundle and its machine must agree on how to reach Git hosts. */
export function assertGitAccessEditingAllowed({
  backendJob,
  phase,
  upload,
}: Pick<DesktopLocalPrepState, "backendJob" | "phase" | "upload">): void {
  const hasStarted = backendJob || readText(upload.manifest?.jobId) || upload.status !== "not_started";
  if (hasStarted || FROZEN_PHASES.includes(phase)) {
    throw new Error("Cannot change Git access after upload has started.");
  }
}
