/** Why a machine refuses to probe or open a thread. */
const CONTROL_ERRORS = [
  "invalid_request",
  "probe_failed",
  "channel_exists",
  "app_server_version_changed",
  "renderer_version_incompatible",
  "open_failed",
] as const;
const NEW_THREAD_CONTROL_ERRORS = [...CONTROL_ERRORS, "writer_exists"] as const;
const PROBE_ERRORS = ["invalid_request", "probe_failed"] as const;

/** Why a thread can be read on the machine, but not be continued in a terminal. */
const VIEW_ONLY_REASONS = [
  "native_thread_missing",
  "native_thread_ambiguous",
  "native_thread_archived",
  "native_path_mismatch",
  "managed_codex_unavailable",
] as const;

/** Why a machine ended a terminal. */
const CLOSE_REASONS = [
  "client_closed",
  "control_closed",
  "app_server_closed",
  "app_server_error",
  "app_server_disposed",
  "buffer_overflow",
] as const;
const NEW_THREAD_CLOSE_REASONS = [
  ...CLOSE_REASONS,
  "identity_claim_failed",
  "first_turn_reservation_failed",
  "identity_conflict",
] as const;

export type CodexTuiControlErrorCode = (typeof CONTROL_ERRORS)[number];
export type CodexTuiNewThreadControlErrorCode = (typeof NEW_THREAD_CONTROL_ERRORS)[number];
export type CodexTuiProbeErrorCode = (typeof PROBE_ERRORS)[number];
export type CodexTuiViewOnlyReason = (typeof VIEW_ONLY_REASONS)[number];
export type CodexTuiChannelCloseReason = (typeof CLOSE_REASONS)[number];
export type CodexTuiNewThreadChannelCloseReason = (typeof NEW_THREAD_CLOSE_REASONS)[number];

/** Each returns the value if it is one of these codes, else null. */
export const parseCodexTuiControlErrorCode = oneOf(CONTROL_ERRORS);
export const parseCodexTuiNewThreadControlErrorCode = oneOf(NEW_THREAD_CONTROL_ERRORS);
export const parseCodexTuiProbeErrorCode = oneOf(PROBE_ERRORS);
export const parseCodexTuiViewOnlyReason = oneOf(VIEW_ONLY_REASONS);
export const parseCodexTuiChannelCloseReason = oneOf(CLOSE_REASONS);
export const parseCodexTuiNewThreadChannelCloseReason = oneOf(NEW_THREAD_CLOSE_REASONS);

function oneOf<Code extends string>(codes: readonly Code[]): (value: unknown) => Code | null {
  return (value) => codes.find((code) => code === value) ?? null;
}
