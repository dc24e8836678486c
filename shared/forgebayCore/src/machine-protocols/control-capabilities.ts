/** The machine relays the CLI's own protocol between its app server and an agent's terminal on this computer. */
export const CODEX_TUI_REMOTE_RENDERER_CAPABILITY = "codex_tui_remote_renderer_v1";
/** The machine accepts uploads of the local images that a person's messages to an agent refer to. */
export const NATIVE_AGENT_IMAGE_BATCH_UPLOAD_CAPABILITY = "native_agent_image_batch_upload_v1";

/** The required capabilities that a daemon doesn't announce, in the order of `required`. */
export function findMissingControlCapabilities(advertised: readonly string[], required: readonly string[]): string[] {
  return [...new Set(required)].map((each) => each.trim()).filter((each) => each !== "" && !advertised.includes(each));
}
