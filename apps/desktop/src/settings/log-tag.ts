/**
 * Tag that settings code passes first to its console warnings.
 */
export const LOG_TAG = "[desktop-settings]";
