import { buildSettings } from "@orvane/forgebay-core/build-settings";
import { type DesktopRuntimeProfile, isProdDesktopRuntimeProfile } from "../foundation/runtime-profile.ts";

export const DESKTOP_PROD_APP_ORIGINS: readonly [string] = [new URL(buildSettings.webOrigin).origin];
export const LOOPBACK_HOSTNAMES: readonly string[] = ["localhost", "127.0.0.1", "0.0.0.0", "::1", "[::1]"];

interface ForProfile {
  runtimeProfile: DesktopRuntimeProfile;
}

/** Whether a URL belongs to the web application that the main window shows. */
export function isAllowedDesktopAppUrl(value: unknown, { runtimeProfile }: ForProfile): boolean {
  const isProd = isProdDesktopRuntimeProfile(runtimeProfile);
  const url = parseUrl(value);
  if (!url) return false;
  if (isProd) return url.protocol === "https:" && isTrustedProdDesktopOrigin(url);
  return (url.protocol === "http:" || url.protocol === "https:") && isLoopbackHostname(url.hostname);
}

/**
 * The origin to load the web application from, or the empty text for "no override". Throws when the profile refuses it.
 */
export function enforceDesktopServerBaseUrlPolicy(value: unknown, { runtimeProfile }: ForProfile): string {
  const isProd = isProdDesktopRuntimeProfile(runtimeProfile);
  if (typeof value !== "string" || !value.trim()) return "";
  const url = parseUrl(value);
  if (url && isAllowedDesktopAppUrl(url, { runtimeProfile })) return url.origin;
  throw new Error(
    isProd
      ? `Production desktop builds only load ${DESKTOP_PROD_APP_ORIGINS[0]}.`
      : "Desktop dev builds only load loopback desktop URLs.",
  );
}

export function isTrustedProdDesktopOrigin(value: unknown): boolean {
  const url = parseUrl(value);
  return url !== null && DESKTOP_PROD_APP_ORIGINS.includes(url.origin);
}

export function isLoopbackHostname(hostname: string): boolean {
  return LOOPBACK_HOSTNAMES.includes(hostname.trim().toLowerCase());
}

/** The form in which a URL may be logged: without what can hold a secret. */
export function describeBlockedDesktopUrl(value: unknown): string {
  const parsed = parseUrl(value);
  if (!parsed) return "";
  const url = new URL(parsed);
  url.username = "";
  url.password = "";
  url.search = "";
  url.hash = "";
  return url.href;
}

export function parseUrl(value: unknown): URL | null {
  if (value instanceof URL) return value;
  return typeof value === "string" ? URL.parse(value.trim()) : null;
}
