import { readText } from "@orvane/forgebay-core/read-value";
import type { Components } from "../components/components.ts";
import { normalizeDesktopAuthControlPlaneUrl, normalizeDesktopAuthStorageKey } from "./auth-requests.ts";

interface Attempt {
  controller: AbortController;
  /** The page that the user's browser shows, for browsers that did not come forward. */
  openedUrl: string | null;
}

type SignInComponents = Pick<Components, "authStorage" | "browserSignIn" | "externalOpener" | "windows">;

/** One sign-in at a time; a newer one takes the place of the older. */
export function createBrowserSignIn({ authStorage, browserSignIn, externalOpener, windows }: SignInComponents) {
  let active: Attempt | null = null;
  return { run, cancel, getOpenedUrl: () => active?.openedUrl ?? null };

  async function run(request: unknown, provider: string): Promise<void> {
    cancel();
    const attempt: Attempt = { controller: new AbortController(), openedUrl: null };
    active = attempt;
    try {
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
          return externalOpener.openValidatedExternalUrlOrThrow(url, "desktop-auth");
        },
      });
      windows.showMainWindow();
    } finally {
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
