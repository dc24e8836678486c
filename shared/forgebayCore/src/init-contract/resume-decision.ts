import type { DesktopInitPhase } from "./phases.ts";

export interface DesktopInitResumeContext {
  /** "live" while the process that holds one of the project's init locks still runs. */
  localLock: "live" | "stale" | "none";
  /** This very process is working on the project. */
  reattachableLocalWork: boolean;
  /** Phase of the backend's job; null without a job, or when its phase is unknown here. */
  jobPhase: DesktopInitPhase | null;
  localState: "none" | "pre_upload" | "upload_committed_pending_envelope" | "upload_committed";
  /** The bundle's data key still lies on this computer. */
  pendingBundleDataKey: boolean;
}

export type DesktopInitResumeDecision =
  | {
      kind:
        | "reattach_local"
        | "blocked_by_live_lock"
        | "open_forgebay"
        | "start_over_after_destroy"
        | "open_setup_thread"
        | "deliver_key_envelope"
        | "resume_remote"
        | "resume_local"
        | "start_new";
    }
  | { kind: "destroy_required"; reason: "missing_pending_data_key" };

/** A live lock decides first, then the backend's phase, then the local state. A stale lock doesn't block. */
export function resolveDesktopInitResumeDecision(context: DesktopInitResumeContext): DesktopInitResumeDecision {
  if (context.localLock === "live") {
    return { kind: context.reattachableLocalWork ? "reattach_local" : "blocked_by_live_lock" };
  }
  switch (context.jobPhase) {
    case null:
      return decideFromLocalState(context);
    case "complete":
      return { kind: "open_forgebay" };
    case "destroyed":
      return { kind: "start_over_after_destroy" };
    case "remote_setup_running":
      return { kind: "open_setup_thread" };
    case "awaiting_decrypt_key_envelope":
      return deliverKeyEnvelope(context);
    default:
      return { kind: "resume_remote" };
  }
}

function decideFromLocalState(context: DesktopInitResumeContext): DesktopInitResumeDecision {
  switch (context.localState) {
    case "pre_upload":
      return { kind: "resume_local" };
    case "upload_committed_pending_envelope":
      return deliverKeyEnvelope(context);
    case "upload_committed":
      return { kind: "resume_remote" };
    case "none":
      return { kind: "start_new" };
  }
}

/** If the data key is lost, the project has to start over: nobody can open the uploaded bundle without it. */
function deliverKeyEnvelope({ pendingBundleDataKey }: DesktopInitResumeContext): DesktopInitResumeDecision {
  return pendingBundleDataKey
    ? { kind: "deliver_key_envelope" }
    : { kind: "destroy_required", reason: "missing_pending_data_key" };
}
