import { DESKTOP_DEV_APP_NAME, DESKTOP_PROD_APP_NAME } from "@orvane/forgebay-core/client-names";

export { DESKTOP_DEV_APP_NAME, DESKTOP_PROD_APP_NAME };
export const DESKTOP_PROD_APP_ID = "example.orvane.desktop";
export const DESKTOP_APP_PROTOCOL_SCHEME = "orvanedesktop";
/** With the colon, as in a parsed URL's `protocol`. */
export const DESKTOP_APP_PROTOCOL = `${DESKTOP_APP_PROTOCOL_SCHEME}:`;
export const WINDOW_TITLE = "Orvane Workbench";

export function resolveDesktopAppName({ isPackaged }: { isPackaged: boolean }): string {
  return isPackaged ? DESKTOP_PROD_APP_NAME : DESKTOP_DEV_APP_NAME;
}
