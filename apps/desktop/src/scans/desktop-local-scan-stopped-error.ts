/*
 * Makes and recognises the error of a stopped scan. The mark is the code in `desktopInitErrorCode`
 * rather than a class, so a plain object that carries the code counts too.
 */
import {
  DESKTOP_LOCAL_CODEX_SCAN_STOPPED_ERROR_CODE,
  DESKTOP_LOCAL_CODEX_SCAN_STOPPED_USER_MESSAGE,
} from "@orvane/forgebay-core/init-contract/scans";
import { isObject } from "@orvane/forgebay-core/read-value";

/** The error of a scan that the user has stopped. */
export function createDesktopLocalScanStoppedError(): Error {
  return Object.assign(new Error(DESKTOP_LOCAL_CODEX_SCAN_STOPPED_USER_MESSAGE), {
    desktopInitErrorCode: DESKTOP_LOCAL_CODEX_SCAN_STOPPED_ERROR_CODE,
  });
}

export function isDesktopLocalScanStoppedError(error: unknown): boolean {
  return isObject(error) && error.desktopInitErrorCode === DESKTOP_LOCAL_CODEX_SCAN_STOPPED_ERROR_CODE;
}
