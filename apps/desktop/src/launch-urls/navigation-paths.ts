/*
 * Maps a link to a path within the workbench, or to null if it shouldn't be opened in place.
 * Hand-off links go through the launch URL rules, MCP and thread links are translated into query
 * parameters, and workbench addresses lose their origin once it is accepted. Links of no known
 * kind give null silently; malformed or refused ones are also logged.
 */
import { DESKTOP_HANDOFF_PATH, DESKTOP_WORKBENCH_PATH } from "./handoff-start-url.ts";
import { type LaunchUrlRules, logIgnoredDesktopLaunchUrl } from "./launch-url-rules.ts";
import { resolveDesktopMcpHandoffPath } from "./mcp-handoff-path.ts";

/**
 * Matches exactly one segment after the kind, with an optional closing slash: /t/abc gives t and
 * abc, while /t/a/b doesn't match.
 */
const DESKTOP_THREAD_LINK_PATH_PATTERN = /^\/(thread|t)\/([^/]+)\/?$/;
const DESKTOP_THREAD_LINK_SELECTION_PARAMS = { thread: "teamThread", t: "shared" } as const;

export interface NavigationPathsDeps {
  defaultStartUrl: string;
  rules: LaunchUrlRules;
}

/** Finds the links that the workbench opens in place, not in a new document or the browser. */
export function createNavigationPaths({ defaultStartUrl, rules }: NavigationPathsDeps) {
  const appOrigin = new URL(defaultStartUrl).origin;
  return { resolveDesktopHandoffNavigationPath, resolveDesktopInternalNavigationPath };

  function resolveDesktopHandoffNavigationPath(rawUrl: string, { source }: { source: string }): string | null {
    try {
      // Other paths are no error here, so they give null without a warning.
      return new URL(rawUrl).pathname === DESKTOP_HANDOFF_PATH ? handoffPath(rawUrl, source) : null;
    } catch (error) {
      return logIgnoredDesktopLaunchUrl(rawUrl, source, error);
    }
  }

  function resolveDesktopInternalNavigationPath(rawUrl: string, { source }: { source: string }): string | null {
    try {
      const url = new URL(rawUrl);
      // Comes before every kind of link, so that credentials are refused and logged whatever the
      // path is.
      if (url.username || url.password) throw new Error("Desktop navigation URLs must not include credentials.");
      if (url.pathname === DESKTOP_HANDOFF_PATH) return handoffPath(rawUrl, source);
      const mcpPath = resolveDesktopMcpHandoffPath(rawUrl, { appOrigin });
      if (mcpPath) return mcpPath;
      const threadLink = DESKTOP_THREAD_LINK_PATH_PATTERN.exec(url.pathname);
      if (threadLink) return url.origin === appOrigin ? threadPath(threadLink) : null;
      // Requires the exact path or a slash after it, so /desktop/x passes and /desktopx doesn't.
      if (url.pathname !== DESKTOP_WORKBENCH_PATH && !url.pathname.startsWith(`${DESKTOP_WORKBENCH_PATH}/`))
        return null;
      // Throws for a refused origin, which the catch below logs.
      rules.assertAcceptedOrigin(url);
      return buildDesktopLaunchNavigationPath(url.href);
    } catch (error) {
      return logIgnoredDesktopLaunchUrl(rawUrl, source, error);
    }
  }

  function handoffPath(rawUrl: string, source: string): string | null {
    const startUrl = rules.normalizeDesktopStartUrl(rawUrl, source);
    return startUrl && buildDesktopLaunchNavigationPath(startUrl);
  }
}

export function buildDesktopLaunchNavigationPath(startUrl: string): string {
  const { pathname, search, hash } = new URL(startUrl);
  return `${pathname}${search}${hash}`;
}

/**
 * Decoding first prevents double encoding: a%20b would otherwise become a%2520b. A malformed
 * escape throws here, so the caller has to catch it.
 */
function threadPath([, kind, id]: RegExpExecArray): string {
  const key = DESKTOP_THREAD_LINK_SELECTION_PARAMS[kind as keyof typeof DESKTOP_THREAD_LINK_SELECTION_PARAMS];
  return `${DESKTOP_WORKBENCH_PATH}?${new URLSearchParams({ [key]: decodeURIComponent(id ?? "") })}`;
}
