/*
 * Works out the workbench address used as the fallback start page: fixed for production, and
 * replaceable through an environment variable otherwise. An override has to pass the desktop URL
 * policy first, and a refused one is logged and thrown again.
 */
import { buildSettings } from "@orvane/forgebay-core/build-settings";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { type DesktopRuntimeProfile, isProdDesktopRuntimeProfile } from "../foundation/runtime-profile.ts";
import { describeBlockedDesktopUrl, enforceDesktopServerBaseUrlPolicy } from "../security/app-urls.ts";
import { LOG_TAG } from "./log-tag.ts";

/** The web application's local development server. */
export const DEFAULT_DEV_START_URL = "http://localhost:5173/desktop";
export const DEFAULT_PROD_START_URL = `${buildSettings.webOrigin}/desktop`;

/** What the main window shows when neither a launch link nor the settings name another page. */
export function resolveDefaultStartUrl({
  env = process.env,
  runtimeProfile,
}: {
  env?: NodeJS.ProcessEnv;
  runtimeProfile: DesktopRuntimeProfile;
}): string {
  // Returns before the environment is read, so the override has no effect in production.
  if (isProdDesktopRuntimeProfile(runtimeProfile)) return DEFAULT_PROD_START_URL;
  const override = env.DESKTOP_START_URL?.trim();
  // An override of nothing but blanks is trimmed to an empty string and counts as unset.
  if (!override) return DEFAULT_DEV_START_URL;
  try {
    return `${enforceDesktopServerBaseUrlPolicy(override, { runtimeProfile })}/desktop`;
  } catch (error) {
    // The log gets this description instead of the raw override, which may hold a password or
    // token.
    const url = describeBlockedDesktopUrl(override);
    console.error(LOG_TAG, "invalid DESKTOP_START_URL override", { url, error: errorMessage(error) });
    throw error;
  }
}
