/**
 * The tag that marks log lines about the desktop's menus.
 */
export const LOG_TAG = "[desktop-menus]";
