export const LOG_TAG = "[desktop-windows]";
