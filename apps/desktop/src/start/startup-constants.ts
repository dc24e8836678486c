/**
 * Fixed values for the window's title, a probe's time limit in milliseconds and the app's protocol
 * scheme.
 */
export const WINDOW_TITLE = "Orvane Workbench";
export const MAIN_WINDOW_PROBE_TIMEOUT_MS = 1_500;
export const DESKTOP_APP_PROTOCOL_SCHEME = "orvanedesktop";
