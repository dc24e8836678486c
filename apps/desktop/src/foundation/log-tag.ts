/** Starts every log line of the main process that has no component's tag of its own. */
export const LOG_TAG = "[desktop-main]";
