/** The desktop client's names, installed and in development. Systems keep its profile in a folder that is called so. */
export const DESKTOP_PROD_APP_NAME = "Orvane";
export const DESKTOP_DEV_APP_NAME = "Orvane Dev";
