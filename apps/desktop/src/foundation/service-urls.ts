/*
 * Works out the base URLs of the backend and its HTTP API from environment variables. Explicit
 * URLs come first, then the deployment, and the production addresses only in a packaged client
 * whose deployment variable is blank or unset. Empty strings mean "not configured" between the
 * helpers and lead on to the next source, whereas a malformed value throws at once.
 */
import { buildSettings } from "@orvane/forgebay-core/build-settings";

const { backendClientDomain, backendHost, backendSiteDomain, controlPlaneHost } = buildSettings;

export const DEFAULT_PROD_CONVEX_URL = `https://${backendHost}`;
export const DEFAULT_PROD_CONTROL_PLANE_URL = `https://${controlPlaneHost}`;

/**
 * The order is the precedence: the first variable that isn't blank wins.
 */
export const CONVEX_URL_VARIABLES = ["VITE_CONVEX_URL", "CONVEX_URL", "EXPO_PUBLIC_CONVEX_URL"] as const;
export const CONTROL_PLANE_URL_VARIABLES = [
  "FORGEBAY_CONTROL_PLANE_URL",
  "CONVEX_SITE_URL",
  "CONTROL_PLANE_BASE_URL",
] as const;

interface Configuration {
  env?: NodeJS.ProcessEnv;
  isPackaged: boolean;
}

/** Base URL of the backend, for its realtime client. */
export function resolveDesktopConvexUrl({ env = process.env, isPackaged }: Configuration): string {
  const url =
    normalizeBaseUrl(readFirstVariable(env, CONVEX_URL_VARIABLES), "Convex URL") ||
    normalizeBaseUrl(buildDeploymentUrl(env.CONVEX_DEPLOYMENT, "client"), "Convex deployment");
  if (url) return url;
  // Tests the raw variable, not the parsed name: "dev:" yields no URL but is still set, so it ends
  // in the error below and not in production.
  if (isPackaged && !env.CONVEX_DEPLOYMENT?.trim()) return DEFAULT_PROD_CONVEX_URL;
  throw new Error("Desktop Convex URL is missing. Set VITE_CONVEX_URL or CONVEX_DEPLOYMENT.");
}

/** Base URL of the service's HTTP API. */
export function resolveDesktopControlPlaneBaseUrl({ env = process.env, isPackaged }: Configuration): string {
  const configured = normalizeBaseUrl(readFirstVariable(env, CONTROL_PLANE_URL_VARIABLES), "Control plane URL");
  if (configured) return configured;
  const convexUrl = readFirstVariable(env, CONVEX_URL_VARIABLES);
  // An unsupported backend URL throws here, even if a deployment is set as well.
  if (convexUrl) return deriveControlPlaneUrlFromConvexUrl(convexUrl);
  // A whole address given as the deployment is used as it is, without the host check for backend
  // URLs, so a local server can serve both.
  const deployment = normalizeBaseUrl(buildDeploymentUrl(env.CONVEX_DEPLOYMENT, "site"), "Convex deployment");
  if (deployment) return deployment;
  if (isPackaged && !env.CONVEX_DEPLOYMENT?.trim()) return DEFAULT_PROD_CONTROL_PLANE_URL;
  throw new Error("Desktop control plane URL is missing. Set CONVEX_SITE_URL or VITE_CONVEX_URL.");
}

export function deriveControlPlaneUrlFromConvexUrl(convexUrl: string): string {
  const base = normalizeBaseUrl(convexUrl, "Convex URL");
  if (!base) throw new Error("Convex URL is required.");
  const url = new URL(base);
  if (url.hostname.endsWith(`.${backendClientDomain}`)) {
    // The slice keeps the dot before the domain: "happy-otter-123." plus the site domain. Setting
    // only the host name preserves scheme and port.
    url.hostname = url.hostname.slice(0, -backendClientDomain.length) + backendSiteDomain;
  } else if (url.hostname === backendHost) {
    url.hostname = controlPlaneHost;
  } else if (!url.hostname.endsWith(`.${backendSiteDomain}`)) {
    // Hosts already on the site domain pass unchanged; for others, no control plane address can be
    // derived.
    throw new Error("Unsupported Convex URL for desktop control plane resolution.");
  }
  return url.href.replace(/\/$/, "");
}

/** The first variable of a list that is set, trimmed; empty when none is. */
export function readFirstVariable(env: NodeJS.ProcessEnv, names: readonly string[]): string {
  for (const name of names) {
    const value = env[name]?.trim();
    if (value) return value;
  }
  return "";
}

function normalizeBaseUrl(value: string, source: string): string {
  if (!value) return "";
  const url = new URL(value);
  if (url.protocol !== "http:" && url.protocol !== "https:") throw new Error(`${source} must use http or https.`);
  url.pathname = "";
  url.search = "";
  url.hash = "";
  // `URL` writes an empty path as "/"; without it, callers can append paths that start with a
  // slash.
  return url.href.replace(/\/$/, "");
}

/** A deployment is given by its name ("dev:" may stand before it), by one of its host names or by a whole address. */
function buildDeploymentUrl(value: string | undefined, kind: "client" | "site"): string {
  // Blanks after the first colon go first, so that "dev: happy-otter-123" loses its prefix and
  // leaves "happy-otter-123". Only "dev:" is stripped.
  const deployment = (value ?? "")
    .replaceAll("\r", "")
    .trim()
    .replace(/^([^:]*):\s*/, "$1:")
    .replace(/^dev:/, "")
    .trim();
  if (!deployment || deployment.includes("://")) return deployment;
  const [domain, otherDomain] =
    kind === "client" ? [backendClientDomain, backendSiteDomain] : [backendSiteDomain, backendClientDomain];
  // A host name of the other kind is moved to the wanted domain; one that already fits stays the
  // same.
  if (deployment.includes(".")) return `https://${deployment.replace(`.${otherDomain}`, `.${domain}`)}`;
  return `https://${deployment}.${domain}`;
}
