/**
 * Holds the one tag text that this folder's modules can share.
 */
export const LOG_TAG = "[desktop-service-client]";
