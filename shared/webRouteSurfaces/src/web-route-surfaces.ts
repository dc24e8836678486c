/** Which part of the web origin a path belongs to: the application itself, its help pages, or everything else. */
export type WebRouteSurface = "app" | "help" | "marketing";

export const HELP_ROUTE_PREFIXES: readonly string[] = ["/help", "/docs"];

/**
 * A prefix covers itself and what lies below it: `/t` takes in `/t/123` but not `/team`, which
 * needs its own entry.
 */
export const APP_ROUTE_PREFIXES: readonly string[] = [
  "/app",
  "/desktop",
  "/admin",
  "/team",
  "/billing/checkout",
  "/t",
  "/thread",
  "/visuals",
  "/media",
  "/account",
  "/open/desktop",
  "/slack/connect",
  "/slack/install/finish",
  "/mcp/connect",
  "/review-login",
  "/auth/app/callback",
];

export function resolveWebRouteSurface(path: string): WebRouteSurface {
  const pathname = normalizePathname(path);
  const isUnder = (prefixes: readonly string[]) => prefixes.some((prefix) => pathMatchesPrefix(pathname, prefix));
  // Help is tried first, so it would win if a path matched both lists.
  if (isUnder(HELP_ROUTE_PREFIXES)) return "help";
  return isUnder(APP_ROUTE_PREFIXES) ? "app" : "marketing";
}

export function isAppOwnedRoutePath(path: string): boolean {
  return resolveWebRouteSurface(path) === "app";
}

/**
 * Expects a normalized path, since a query directly after the prefix would prevent the match.
 */
export function pathMatchesPrefix(pathname: string, prefix: string): boolean {
  return pathname === prefix || pathname.startsWith(`${prefix}/`);
}

export function normalizePathname(path: string): string {
  // Cuts at the first `?` or `#`, so `/docs/start#/desktop` becomes `/docs/start`. An empty path
  // ends up as `/`.
  const pathname = path.trim().replace(/[?#].*$/s, "");
  return pathname.startsWith("/") ? pathname : `/${pathname}`;
}
