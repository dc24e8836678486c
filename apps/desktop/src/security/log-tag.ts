/**
 * Opens the security modules' console warnings, so that logs can be filtered.
 */
export const LOG_TAG = "[desktop-security]";
