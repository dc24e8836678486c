/**
 * Begins the scans' console messages, so that they can be filtered.
 */
export const LOG_TAG = "[desktop-scans]";
