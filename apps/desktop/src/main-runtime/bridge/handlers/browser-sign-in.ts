/*
 * Runs a browser sign-in for a page's request and lets it be canceled. `run`, `cancel` and
 * `getOpenedUrl` share `active`, the attempt that currently counts; an attempt that has been
 * replaced may still be finishing, so it compares itself with `active` before it changes shared
 * state.
 */
import { readText } from "@orvane/forgebay-core/read-value";
import { text } from "../checks.ts";
import type { Components } from "../components/components.ts";
import { normalizeDesktopAuthStorageKey } from "./auth.ts";

interface Attempt {
  controller: AbortController;
  /** The page that the user's browser shows, for browsers that did not come forward. */
  openedUrl: string | null;
}

type SignInComponents = Pick<Components, "authStorage" | "browserSignIn" | "mainWindowServices" | "windows">;

/** One sign-in at a time; a newer one takes the place of the older. */
export function createBrowserSignIn({ authStorage, browserSignIn, mainWindowServices, windows }: SignInComponents) {
  let active: Attempt | null = null;
  return { run, cancel, getOpenedUrl: () => active?.openedUrl ?? null };

  async function run(request: unknown, provider: string): Promise<void> {
    cancel();
    const attempt: Attempt = { controller: new AbortController(), openedUrl: null };
    active = attempt;
    try {
      // `Object` turns null or undefined into an empty object, so that a missing request reaches
      // the field checks instead of failing here.
      const { controlPlaneUrl, refreshTokenStorageKey, tokenStorageKey } = Object(request);
      await browserSignIn.signInWithDesktopBrowser({
        baseUrl: readText(controlPlaneUrl)
          ? normalizeDesktopAuthControlPlaneUrl(controlPlaneUrl)
          : browserSignIn.resolveDesktopControlPlaneBaseUrl(),
        provider,
        tokenStorageKey: normalizeDesktopAuthStorageKey(tokenStorageKey),
        refreshTokenStorageKey: normalizeDesktopAuthStorageKey(refreshTokenStorageKey),
        storage: authStorage,
        signal: attempt.controller.signal,
        openExternal: (url) => {
          if (active === attempt) attempt.openedUrl = url;
          return mainWindowServices.openValidatedExternalUrlOrThrow(url, "desktop-auth");
        },
      });
      // Reached only on success; a failed or aborted sign-in rejects to the caller.
      windows.showMainWindow();
    } finally {
      // Without this check, an aborted older attempt would clear the newer one, which could then
      // no longer be canceled.
      if (active === attempt) active = null;
    }
  }

  function cancel(): boolean {
    const attempt = active;
    active = null;
    attempt?.controller.abort();
    return attempt !== null;
  }
}

export function normalizeDesktopAuthControlPlaneUrl(value: unknown): string {
  const invalid = "Invalid desktop auth control plane URL.";
  const url = new URL(text(value, invalid));
  if (url.protocol !== "https:" && url.protocol !== "http:") throw new Error(invalid);
  url.search = "";
  url.hash = "";
  // Drops the trailing slashes, so `/api//` becomes `/api`. A bare host keeps one, because the URL
  // puts `/` back for an empty path.
  url.pathname = url.pathname.replace(/(?<!\/)\/+$/, "");
  return url.href;
}
