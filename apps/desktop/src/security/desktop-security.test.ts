/*
 * Checks the URL, navigation, permission and logging rules by calling them directly with tables of
 * inputs and expected answers. Nothing is mocked, since the rules depend only on their arguments
 * and on constants such as the build's web origin. The production rows are built from that same
 * origin, so they follow the build settings instead of repeating an address.
 */
import { buildSettings } from "@orvane/forgebay-core/build-settings";
import { expect, test } from "vitest";
import type { DesktopRuntimeProfile } from "../foundation/runtime-profile.ts";
import {
  buildDesktopSecurityState,
  describeBlockedDesktopUrl,
  enforceDesktopServerBaseUrlPolicy,
  isAllowedDesktopAppUrl,
  isAllowedExternalOpen,
  shouldAllowMainWindowNavigation,
  shouldAllowPermissionRequest,
} from "./desktop-security.ts";

const web = buildSettings.webOrigin;
/**
 * The rows below append their own port to this host, so the configured origin must not name one
 * itself.
 */
const webHost = new URL(web).host;
const provider = "https://login.provider.example/authorize";

// URL parsing drops port 443 as the https default, so that row has the app's origin, while 8443
// stays and differs. A blob URL reports the origin of the page inside it, so only the protocol
// test refuses it. In dev, hostnames are compared whole, which is why "app.localhost" fails.
test.each<[DesktopRuntimeProfile, string, boolean]>([
  ["prod", `${web}/desktop`, true],
  ["prod", `https://${webHost}:443/`, true],
  ["prod", `http://${webHost}/desktop`, false],
  ["prod", `https://${webHost}:8443/`, false],
  ["prod", `https://x.${webHost}/`, false],
  ["prod", `blob:${web}/0b3c`, false],
  ["prod", "http://localhost:5173/desktop", false],
  ["dev", "http://localhost:5173/desktop", true],
  ["dev", "https://127.0.0.1:9/", true],
  ["dev", "http://[::1]:5173/", true],
  ["dev", " http://0.0.0.0/ ", true],
  ["dev", "http://app.localhost/", false],
  ["dev", "http://localhost.evil.example/", false],
  ["dev", `${web}/desktop`, false],
  ["dev", "file:///desktop", false],
  ["dev", "", false],
])("%s: %s is an app page: %s", (runtimeProfile, url, allowed) => {
  expect(isAllowedDesktopAppUrl(url, { runtimeProfile })).toBe(allowed);
});

test("every rule that takes a runtime profile refuses an unknown one", () => {
  // The cast gets a value past the type that differs from a valid profile only in case. The URLs
  // are empty to show that the profile is checked before the value can lead to an early return.
  const wrong = { runtimeProfile: "Dev" as DesktopRuntimeProfile };
  expect(() => isAllowedDesktopAppUrl("", wrong)).toThrow("profile");
  expect(() => enforceDesktopServerBaseUrlPolicy("", wrong)).toThrow("profile");
  expect(() => buildDesktopSecurityState(wrong)).toThrow("profile");
});

test("a server base URL is reduced to its origin or refused", () => {
  const dev = { runtimeProfile: "dev" } as const;
  expect(enforceDesktopServerBaseUrlPolicy("  ", dev)).toBe("");
  // Only the origin survives: credentials, path, query and hash are all dropped.
  expect(enforceDesktopServerBaseUrlPolicy("http://me:pw@localhost:4173/a/?b#c", dev)).toBe("http://localhost:4173");
  expect(() => enforceDesktopServerBaseUrlPolicy(web, dev)).toThrow(
    "Desktop dev builds only load loopback desktop URLs.",
  );
  expect(() => enforceDesktopServerBaseUrlPolicy("http://localhost", { runtimeProfile: "prod" })).toThrow(
    `Production desktop builds only load ${web}.`,
  );
});

// Plain http passes only for loopback hosts. Names ending in ".localhost" count here, although the
// app page rule refuses them.
test.each([
  ["https://anywhere.example/x", true],
  ["mailto:help@orvane.example", true],
  ["http://shop.localhost:8080/", true],
  ["http://127.0.0.1/", true],
  ["http://anywhere.example/", false],
  ["file:///etc/passwd", false],
  ["javascript:alert(1)", false],
  ["orvanedesktop://desktop", false],
])("the system may open %s: %s", (url, allowed) => {
  expect(isAllowedExternalOpen(url)).toBe(allowed);
});

// "/auth" fails because the prefix is "/auth/" with its closing slash. From a provider's page any
// https target passes, but an app target must still be a route that the app owns. With an empty
// current URL, an app target passes because it is decided before the current URL is read.
test.each([
  ["/desktop", provider, false],
  ["/signin", provider, true],
  ["/auth/start", provider, true],
  ["/auth", provider, false],
  [provider, "https://other.example/", true],
  [provider, "http://other.example/", false],
  [provider, "/desktop", true],
  [provider, "/help", false],
  ["", provider, false],
  ["", "/desktop", true],
  ["/desktop", "/", false],
])("the main window may go from %j to %j: %s", (from, to, allowed) => {
  const full = (url: string) => (url.startsWith("/") ? `${web}${url}` : url);
  const urls = { currentUrl: full(from), targetUrl: full(to) };
  expect(shouldAllowMainWindowNavigation({ ...urls, runtimeProfile: "prod" })).toBe(allowed);
});

/**
 * A question that is granted as it stands, so each row below shows the effect of its own change.
 */
const microphone = {
  permission: "media",
  details: { isMainFrame: true, mediaTypes: ["audio"] },
  isMainAppContents: true,
  requestingUrl: "http://localhost:5173/",
  runtimeProfile: "dev",
} as const;

// Changes are merged one level deep, so a row that sets `details` replaces it whole and must
// repeat `isMainFrame`. The empty list needs its own row, because `every` alone would accept it.
test.each([
  ["microphone for the app's page", {}, true],
  ["one type in a check", { details: { isMainFrame: true, mediaType: "video" } }, true],
  ["an unknown type", { details: { isMainFrame: true, mediaTypes: ["audio", "screen"] } }, false],
  ["no type", { details: { isMainFrame: true, mediaTypes: [] } }, false],
  ["a frame in the page", { details: { isMainFrame: false, mediaTypes: ["audio"] } }, false],
  ["another page", { isMainAppContents: false }, false],
  ["a provider's page in the main window", { requestingUrl: provider }, false],
  ["fullscreen for any page", { permission: "fullscreen", isMainAppContents: false, details: undefined }, true],
  ["geolocation", { permission: "geolocation" }, false],
])("grants a page only the permissions that it may have: %s", (_name, change, allowed) => {
  expect(shouldAllowPermissionRequest({ ...microphone, ...change })).toBe(allowed);
});

test.each([
  ["https://me:pw@host.example/path?token=1#code", "https://host.example/path"],
  ["not a url", ""],
  [undefined, ""],
])("%s is logged as %j", (url, text) => {
  expect(describeBlockedDesktopUrl(url)).toBe(text);
});
