/**
 * Marks console messages that come from the port forwarding code.
 */
export const LOG_TAG = "[desktop-ports]";
