import type { DesktopRuntimeProfile } from "../foundation/runtime-profile.ts";
import type { PermissionDetails } from "../platform/session.ts";
import { isAllowedDesktopAppUrl } from "./app-urls.ts";

/** Granted to every page. Video previews need "fullscreen" for the full-screen button of Chromium's player. */
export const ALLOWED_PERMISSIONS: readonly string[] = ["clipboard-sanitized-write", "fullscreen"];

export interface PermissionQuestion {
  details: Partial<PermissionDetails> | null | undefined;
  isMainAppContents: boolean;
  permission: string;
  requestingUrl: string;
  runtimeProfile: DesktopRuntimeProfile;
}

/** Answers permission checks and permission requests alike: camera and microphone are for the app's own page alone. */
export function shouldAllowPermissionRequest(question: PermissionQuestion): boolean {
  const { details, isMainAppContents, permission, requestingUrl, runtimeProfile } = question;
  if (
    permission === "media" &&
    isMainAppContents &&
    details?.isMainFrame === true &&
    isAllowedDesktopAppUrl(requestingUrl, { runtimeProfile })
  ) {
    return isCameraOrMicrophone(details);
  }
  return shouldAllowPermission(permission);
}

export function shouldAllowPermission(permission: string): boolean {
  return ALLOWED_PERMISSIONS.includes(permission);
}

function isCameraOrMicrophone({ mediaType, mediaTypes }: Partial<PermissionDetails>): boolean {
  const isAllowed = (type: string | undefined) => type === "audio" || type === "video";
  if (mediaTypes) return mediaTypes.length > 0 && mediaTypes.every(isAllowed);
  return isAllowed(mediaType);
}
