/**
 * Comes first in the bridge's console lines, to tell them apart.
 */
export const LOG_TAG = "[desktop-bridge]";
