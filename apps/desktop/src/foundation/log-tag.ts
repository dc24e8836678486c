/** The prefix of the main process's log lines, except those with a component's own tag. */
export const LOG_TAG = "[desktop-main]";
