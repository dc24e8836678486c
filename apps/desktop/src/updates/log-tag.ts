/**
 * Starts the updater's console lines, so one search finds them.
 */
export const LOG_TAG = "[desktop-updater]";
