/**
 * Marks the lifecycle code's console lines, as their first argument.
 */
export const LOG_TAG = "[desktop-lifecycle]";
