import { isAppOwnedRoutePath } from "@orvane/web-route-surfaces/web-route-surfaces";
import type { DesktopRuntimeProfile } from "../foundation/runtime-profile.ts";
import { isAllowedDesktopAppUrl, isLoopbackHostname, parseUrl } from "./app-urls.ts";

export const DESKTOP_AUTH_ROUTE_PREFIXES: readonly string[] = ["/signin", "/auth/"];
export const EXTERNAL_PROTOCOLS: readonly string[] = ["https:", "mailto:"];
export const EXTERNAL_LOOPBACK_PROTOCOLS: readonly string[] = ["http:"];

/**
 * Whether the main window may go from one URL to another. It leaves the app only from the sign-in pages, for an
 * identity provider, and comes back only to pages of the application itself.
 */
export function shouldAllowMainWindowNavigation({
  currentUrl,
  targetUrl,
  runtimeProfile,
}: {
  currentUrl: unknown;
  targetUrl: unknown;
  runtimeProfile: DesktopRuntimeProfile;
}): boolean {
  const target = parseUrl(targetUrl);
  if (!target) return false;
  if (isAllowedDesktopAppUrl(target, { runtimeProfile })) return isAppOwnedRoutePath(target.pathname);
  if (target.protocol !== "https:") return false;
  const current = parseUrl(currentUrl);
  if (!current) return false;
  if (!isAllowedDesktopAppUrl(current, { runtimeProfile })) return true;
  return DESKTOP_AUTH_ROUTE_PREFIXES.some((prefix) => current.pathname.startsWith(prefix));
}

/** Whether the operating system may open a URL outside the app. */
export function isAllowedExternalOpen(value: unknown): boolean {
  const url = parseUrl(value);
  if (!url) return false;
  if (EXTERNAL_PROTOCOLS.includes(url.protocol)) return true;
  return (
    EXTERNAL_LOOPBACK_PROTOCOLS.includes(url.protocol) &&
    (isLoopbackHostname(url.hostname) || url.hostname.endsWith(".localhost"))
  );
}
