/**
 * Names the phases and job statuses of an init and ties each step of the remote workflow to the
 * phase it runs in. The types are derived from the constant lists, so a new entry extends list and
 * type together. Two sets built when the module loads answer whether a string is a phase and
 * whether the workflow owns it. The second set comes from the steps, so ownership changes as soon
 * as a step names another phase.
 */
export const DESKTOP_INIT_PHASES = [
  "account_required",
  "agent_preferences",
  "project_selection",
  "local_scan_pending",
  "local_scan_running",
  "awaiting_setup_review",
  "packaging_bundle",
  "uploading_bundle",
  "awaiting_bundle_upload",
  "remote_provisioning",
  "awaiting_decrypt_key_envelope",
  "downloading_bundle_to_box",
  "extracting_and_staging",
  "launching_setup_thread",
  "remote_setup_running",
  "finalizing_remote_setup",
  "complete",
  "failed_recoverable",
  "destroying",
  "destroyed",
] as const;
/**
 * The union of the listed names. It relies on `as const`; without that it would widen to `string`.
 */
export type DesktopInitPhase = (typeof DESKTOP_INIT_PHASES)[number];

export const DESKTOP_INIT_JOB_STATUSES = [
  "draft",
  "local_active",
  "waiting_for_desktop",
  "remote_active",
  "paused_recoverable",
  "destroying",
  "destroyed",
  "complete",
] as const;
export type DesktopInitJobStatus = (typeof DESKTOP_INIT_JOB_STATUSES)[number];

export interface DesktopInitWorkflowStep {
  readonly name: string;
  readonly phase: DesktopInitPhase;
  /** The class of data that the step may write into the workflow's journal. */
  readonly journalSafety: "ids_only" | "public_key_metadata" | "object_manifest" | "thread_ids" | "checkpoint_ids";
}

/** The steps that the service runs, in their order. */
export const DESKTOP_INIT_WORKFLOW_STEPS = [
  { name: "confirm_registry_conflicts", phase: "remote_provisioning", journalSafety: "ids_only" },
  { name: "provision_or_adopt_forgebay", phase: "remote_provisioning", journalSafety: "ids_only" },
  { name: "bootstrap_remote", phase: "remote_provisioning", journalSafety: "ids_only" },
  { name: "install_and_validate_daemon", phase: "remote_provisioning", journalSafety: "ids_only" },
  {
    name: "publish_remote_decrypt_public_key",
    phase: "awaiting_decrypt_key_envelope",
    journalSafety: "public_key_metadata",
  },
  { name: "download_bundle_to_box", phase: "downloading_bundle_to_box", journalSafety: "object_manifest" },
  { name: "extract_and_stage_bundle", phase: "extracting_and_staging", journalSafety: "ids_only" },
  { name: "launch_setup_thread", phase: "launching_setup_thread", journalSafety: "thread_ids" },
  { name: "reconcile_remote_setup", phase: "remote_setup_running", journalSafety: "thread_ids" },
  { name: "finalize_remote_setup", phase: "finalizing_remote_setup", journalSafety: "checkpoint_ids" },
] as const satisfies readonly DesktopInitWorkflowStep[];

/**
 * Typed as a set of strings so that `has` accepts any text, not just known phases.
 */
const knownPhases: ReadonlySet<string> = new Set(DESKTOP_INIT_PHASES);
/**
 * Ten steps give seven phases, because the first four share "remote_provisioning" and the set
 * keeps it once.
 */
const workflowOwnedPhases: ReadonlySet<string> = new Set(DESKTOP_INIT_WORKFLOW_STEPS.map((step) => step.phase));

export function isDesktopInitPhase(value: string): value is DesktopInitPhase {
  // The match is exact: "Complete" and " complete" are both refused.
  return knownPhases.has(value);
}

/** Whether the service's remote workflow drives the init in this phase. */
export function isDesktopInitWorkflowOwnedPhase(phase: DesktopInitPhase): boolean {
  return workflowOwnedPhases.has(phase);
}
