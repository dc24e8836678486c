/** The largest frame that a daemon takes. */
export const DIRECT_CONTROL_MAX_FRAME_BYTES = 3 * 1024 ** 2;
export const DIRECT_CONTROL_MAX_RAW_PART_BYTES = 2 * 1024 ** 2;
/** Stands for the id that a request gets when it is sent. */
export const DIRECT_CONTROL_REQUEST_ID_PLACEHOLDER = "0".repeat(32);
const DIRECT_CONTROL_TIMEOUT_MIN_MS = 15_000;
const DIRECT_CONTROL_TIMEOUT_MAX_MS = 120_000;
const DIRECT_CONTROL_WRITE_TIMEOUT_BASE_MS = 5_000;
const DIRECT_CONTROL_WRITE_TIMEOUT_PER_MIB_MS = 2_000;

/** How many bytes can be added to this frame as base64. */
export function resolveDirectControlRawPartBytes(frameWithoutData: object): number {
  const room = DIRECT_CONTROL_MAX_FRAME_BYTES - Buffer.byteLength(JSON.stringify(frameWithoutData));
  if (room <= 0) throw new Error("The control request exceeds the frame budget.");
  // Base64 turns three bytes into four characters.
  return Math.max(1, Math.min(DIRECT_CONTROL_MAX_RAW_PART_BYTES, Math.floor(room / 4) * 3));
}

export function estimateDirectControlWriteTimeoutMs(bytes: number): number {
  const startedMebibytes = Math.max(1, Math.ceil(bytes / 1024 ** 2));
  const timeoutMs = DIRECT_CONTROL_WRITE_TIMEOUT_BASE_MS + DIRECT_CONTROL_WRITE_TIMEOUT_PER_MIB_MS * startedMebibytes;
  return Math.min(DIRECT_CONTROL_TIMEOUT_MAX_MS, Math.max(DIRECT_CONTROL_TIMEOUT_MIN_MS, timeoutMs));
}

export function estimateDirectControlFinishTimeoutMs(bytes: number): number {
  return Math.min(DIRECT_CONTROL_TIMEOUT_MAX_MS, 2 * estimateDirectControlWriteTimeoutMs(bytes));
}
