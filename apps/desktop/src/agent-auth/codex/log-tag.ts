/** Starts the log lines of Codex sign-ins. */
export const LOG_TAG = "[desktop-codex-auth]";
