/*
 * Decides which launch URLs the client follows and turns them into full workbench addresses.
 * Command-line arguments and single values are first sorted by scheme: links on the client's own
 * scheme are parsed strictly and rewritten as workbench addresses, and both kinds then go through
 * the same normalization. Parsing and policy checks refuse by throwing; the resolving functions
 * catch that, log a warning and return null, so their callers only have to test for null.
 */
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { readText } from "@orvane/forgebay-core/read-value";
import { DESKTOP_APP_PROTOCOL } from "../foundation/app-identity.ts";
import type { DesktopRuntimeProfile } from "../foundation/runtime-profile.ts";
import {
  describeBlockedDesktopUrl,
  enforceDesktopServerBaseUrlPolicy,
  isTrustedProdDesktopOrigin,
} from "../security/desktop-security.ts";
import {
  buildDesktopHandoffStartUrl,
  DESKTOP_HANDOFF_PATH,
  DESKTOP_LINK_PARAMS,
  DESKTOP_WORKBENCH_PATH,
} from "./handoff-start-url.ts";
import { LOG_TAG } from "./log-tag.ts";
import { isDesktopAppProtocolUrlCandidate } from "./protocol-url-queue.ts";

const DESKTOP_APP_PROTOCOL_HOST = "desktop";

export interface LaunchUrlRulesDeps {
  defaultStartUrl: string;
  runtimeProfile: DesktopRuntimeProfile;
}

export type LaunchUrlRules = ReturnType<typeof createLaunchUrlRules>;

/** Turns launch URLs into pages of the web application. Refuses and logs those that it doesn't accept. */
export function createLaunchUrlRules({ defaultStartUrl, runtimeProfile }: LaunchUrlRulesDeps) {
  return { assertAcceptedOrigin, normalizeDesktopStartUrl, resolveDesktopLaunchUrlValue, resolveDesktopLaunchStartUrl };

  /** Accepts production links in every profile: the client only takes over what they select, not their origin. */
  function assertAcceptedOrigin(url: URL): void {
    // Refusal is an exception here, not a return value, so callers need their own try block.
    if (!isTrustedProdDesktopOrigin(url)) enforceDesktopServerBaseUrlPolicy(url.href, { runtimeProfile });
  }

  function normalizeDesktopStartUrl(text: string, source: string): string | null {
    if (!text) return ignoreEmpty(source);
    try {
      const url = new URL(text);
      if (url.pathname === DESKTOP_HANDOFF_PATH) {
        assertAcceptedOrigin(url);
        return buildDesktopHandoffStartUrl(url, defaultStartUrl);
      }
      // Any other page keeps its own origin, so it has to satisfy the policy of the current
      // profile; the exception for production links doesn't apply here.
      const base = new URL(enforceDesktopServerBaseUrlPolicy(text, { runtimeProfile }));
      if (!url.pathname.startsWith(DESKTOP_WORKBENCH_PATH)) {
        throw new Error(`Unsupported desktop start path ${url.pathname || "/"}.`);
      }
      return `${base.origin}${url.pathname}${url.search}${url.hash}`;
    } catch (error) {
      // Also reached when the text can't be parsed as a URL at all.
      return logIgnoredDesktopLaunchUrl(text, source, error);
    }
  }

  function resolveDesktopLaunchUrlValue(value: unknown, source: string): string | null {
    const text = readText(value);
    if (!text) return ignoreEmpty(source);
    // Web addresses need no translation; only links on the client's own scheme go through the
    // strict parser below.
    if (!isDesktopAppProtocolUrlCandidate(text)) return normalizeDesktopStartUrl(text, source);
    try {
      return resolveDesktopProtocolStartUrl(text, source);
    } catch (error) {
      return logIgnoredDesktopLaunchUrl(text, source, error);
    }
  }

  function resolveDesktopProtocolStartUrl(text: string, source: string): string | null {
    const link = parseDesktopProtocolUrl(text);
    // The rewritten address is normalized like any web address, so it meets the same policy. A
    // refusal at this point is logged under "desktop-protocol", not under the caller's source, and
    // has already been logged when null comes back.
    const startUrl = normalizeDesktopStartUrl(buildDesktopHandoffStartUrl(link, defaultStartUrl), "desktop-protocol");
    if (startUrl) {
      // Logs the names of the query keys but not their values. The set removes repeats:
      // box=a&box=b is listed as box once.
      console.info(LOG_TAG, "desktop protocol launch", {
        source,
        status: "accepted",
        targetPath: new URL(startUrl).pathname,
        hasIntegrationCompletion: link.searchParams.has("integration_completion"),
        queryParams: [...new Set(link.searchParams.keys())].sort(),
      });
    }
    return startUrl;
  }

  /** Resolves a command line's launch URL. If that is refused, no other argument is tried. */
  function resolveDesktopLaunchStartUrl(argv: readonly string[]): string | null {
    // The joined form is looked for first, so it beats a separate --start-url wherever that
    // stands. Among several joined ones the last wins.
    const joined = argv.findLast((argument) => argument.startsWith("--start-url="));
    if (joined !== undefined) return resolveDesktopLaunchUrlValue(joined.slice("--start-url=".length), "--start-url");
    const option = argv.lastIndexOf("--start-url");
    // If the option is the last argument there is no value after it; the empty string makes that a
    // logged refusal instead of a fall-through to the links.
    if (option >= 0) return resolveDesktopLaunchUrlValue(argv[option + 1] ?? "", "--start-url");
    const link = argv.findLast(isDesktopAppProtocolUrlCandidate);
    return link === undefined ? null : resolveDesktopLaunchUrlValue(link, "desktop-protocol-argv");
  }
}

/** The arguments for a restart: without launch URLs, which have already been opened. */
export function omitLaunchUrls(argv: readonly string[]): string[] {
  // The argument after --start-url is dropped along with it, whatever it is: --start-url x
  // --no-sandbox leaves only --no-sandbox.
  return argv.filter(
    (argument, index) =>
      !argument.startsWith("--start-url=") &&
      argument !== "--start-url" &&
      argv[index - 1] !== "--start-url" &&
      !isDesktopAppProtocolUrlCandidate(argument),
  );
}

/**
 * Returns null so that a caller can log and refuse in a single return statement.
 */
export function logIgnoredDesktopLaunchUrl(url: string, source: string, error: unknown): null {
  console.warn(LOG_TAG, "ignored invalid desktop launch URL", {
    source,
    url: describeBlockedDesktopUrl(url),
    error: errorMessage(error),
  });
  return null;
}

function ignoreEmpty(source: string): null {
  console.warn(LOG_TAG, "ignored empty desktop launch URL", { source });
  return null;
}

function parseDesktopProtocolUrl(text: string): URL {
  const url = new URL(text);
  const refuse = (reason: string) => {
    throw new Error(reason);
  };
  if (url.protocol !== DESKTOP_APP_PROTOCOL) refuse(`Unsupported desktop app protocol ${url.protocol}.`);
  if (url.host !== DESKTOP_APP_PROTOCOL_HOST) refuse(`Unsupported desktop app protocol action ${url.host || "/"}.`);
  if (url.username || url.password) refuse("Desktop app protocol URLs must not include credentials.");
  if (url.hash) refuse("Desktop app protocol URLs must not include hashes.");
  // A custom-scheme URL without a slash after the host has an empty path, so both that and "/" are
  // accepted.
  if (url.pathname && url.pathname !== "/") refuse(`Unsupported desktop app protocol path ${url.pathname}.`);
  // One unknown key refuses the whole link, whereas a hand-off link on the web merely loses its
  // unknown keys. The message names the key and leaves out its value.
  const unknown = [...url.searchParams.keys()].find((key) => !DESKTOP_LINK_PARAMS.includes(key));
  if (unknown !== undefined) refuse(`Unsupported desktop app protocol query param ${unknown}.`);
  return url;
}
