/**
 * First argument of the console calls, marking launch URL messages.
 */
export const LOG_TAG = "[desktop-launch-urls]";
