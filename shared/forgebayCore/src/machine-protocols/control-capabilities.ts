/** A machine's end of the agent's terminal: frames of the CLI's own protocol, passed on to its app server. */
export const CODEX_TUI_REMOTE_RENDERER_CAPABILITY = "codex_tui_remote_renderer_v1";
/** The machine takes pictures that the person's messages name. */
export const NATIVE_AGENT_IMAGE_BATCH_UPLOAD_CAPABILITY = "native_agent_image_batch_upload_v1";

/** Those of the required capabilities that a daemon doesn't announce, in their order. */
export function findMissingControlCapabilities(advertised: readonly string[], required: readonly string[]): string[] {
  return [...new Set(required)].map((each) => each.trim()).filter((each) => each !== "" && !advertised.includes(each));
}
