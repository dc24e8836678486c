/*
 * Runs both address resolvers on the same environments and compares the results with addresses
 * built from the shared build settings. The table covers unpackaged runs, where nothing falls back
 * to production; the last test covers the packaged defaults.
 */
import { buildSettings } from "@orvane/forgebay-core/build-settings";
import { expect, test } from "vitest";
import { resolveDesktopControlPlaneBaseUrl, resolveDesktopConvexUrl } from "./service-urls.ts";

const { backendClientDomain, backendHost, backendSiteDomain, controlPlaneHost } = buildSettings;
const client = `https://happy-otter-123.${backendClientDomain}`;
const site = `https://happy-otter-123.${backendSiteDomain}`;
const noBackend = "Desktop Convex URL is missing. Set VITE_CONVEX_URL or CONVEX_DEPLOYMENT.";
const noControlPlane = "Desktop control plane URL is missing. Set CONVEX_SITE_URL or VITE_CONVEX_URL.";

// The last two columns hold either the address or the error message. In the row with port 8443,
// path, query and fragment go, but the port survives the change to the site domain. In the row
// with two URLs, the blank `VITE_CONVEX_URL` is skipped, and `CONVEX_URL` wins over
// `EXPO_PUBLIC_CONVEX_URL`. A local address works for both services as a deployment, but as
// `CONVEX_URL` it has no control plane to derive.
test.each<[string, NodeJS.ProcessEnv, string, string]>([
  ["nothing", {}, noBackend, noControlPlane],
  ["a deployment", { CONVEX_DEPLOYMENT: "dev:happy-otter-123" }, client, site],
  ["a deployment with blanks", { CONVEX_DEPLOYMENT: "dev: happy-otter-123 \r" }, client, site],
  ["a site host", { CONVEX_DEPLOYMENT: `happy-otter-123.${backendSiteDomain}` }, client, site],
  ["an address", { CONVEX_DEPLOYMENT: "http://127.0.0.1:3210" }, "http://127.0.0.1:3210", "http://127.0.0.1:3210"],
  ["an empty deployment name", { CONVEX_DEPLOYMENT: "dev:" }, noBackend, noControlPlane],
  ["a URL with more than its base", { VITE_CONVEX_URL: ` ${client}:8443/a/?b#c ` }, `${client}:8443`, `${site}:8443`],
  ["two URLs", { CONVEX_URL: client, EXPO_PUBLIC_CONVEX_URL: "http://a", VITE_CONVEX_URL: " " }, client, site],
  [
    "the production backend",
    { CONVEX_URL: `https://${backendHost}` },
    `https://${backendHost}`,
    `https://${controlPlaneHost}`,
  ],
  [
    "a local backend",
    { CONVEX_URL: "http://127.0.0.1:3210/" },
    "http://127.0.0.1:3210",
    "Unsupported Convex URL for desktop control plane resolution.",
  ],
  [
    "other schemes",
    { CONVEX_URL: "ftp://a", CONVEX_SITE_URL: "ftp://a" },
    "Convex URL must use http or https.",
    "Control plane URL must use http or https.",
  ],
])("resolves the service addresses from %s", (_name, env, backend, controlPlane) => {
  expect(attempt(() => resolveDesktopConvexUrl({ env, isPackaged: false }))).toBe(backend);
  expect(attempt(() => resolveDesktopControlPlaneBaseUrl({ env, isPackaged: false }))).toBe(controlPlane);
});

test("an installed client needs no configuration, but does not hide a broken one", () => {
  expect(resolveDesktopConvexUrl({ env: {}, isPackaged: true })).toBe(`https://${backendHost}`);
  expect(resolveDesktopControlPlaneBaseUrl({ env: {}, isPackaged: true })).toBe(`https://${controlPlaneHost}`);
  // "dev:" contains no name, yet the variable is set, so the production default must not step in.
  expect(() => resolveDesktopConvexUrl({ env: { CONVEX_DEPLOYMENT: "dev:" }, isPackaged: true })).toThrow(noBackend);
});

/**
 * Turns a thrown error into its message, so that one table can list successes and failures.
 */
function attempt(resolve: () => string): string {
  try {
    return resolve();
  } catch (error) {
    return (error as Error).message;
  }
}
