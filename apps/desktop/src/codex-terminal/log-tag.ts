export const LOG_TAG = "[desktop-codex-terminal]";
