/** The desktop client's names, installed and in development. The client's profile folder has the same name. */
export const DESKTOP_PROD_APP_NAME = "Orvane";
export const DESKTOP_DEV_APP_NAME = "Orvane Dev";
