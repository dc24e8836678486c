import { readText } from "@orvane/forgebay-core/read-value";
import type { PlatformWebContents } from "../../platform/web-contents.ts";
import type { BridgeContext } from "../bridge-context.ts";
import { normalizeDesktopAuthControlPlaneUrl, normalizeDesktopAuthStorageKey } from "./auth-requests.ts";

interface Attempt {
  controller: AbortController;
  /** The address that the user's browser shows. The page can offer it if the browser did not come to the front. */
  openedUrl: string | null;
}

/** One sign-in at a time; a newer one takes the place of the older. */
export function createBrowserSignIn({
  components: { authStorage, browserSignIn, externalOpener, windows },
  documentOf,
  getMainWindow,
}: Pick<BridgeContext, "components" | "documentOf" | "getMainWindow">) {
  let active: Attempt | null = null;
  return { run, cancel, getOpenedUrl: () => active?.openedUrl ?? null };

  async function run(request: unknown, provider: string, sender: PlatformWebContents): Promise<void> {
    cancel();
    const askedBy = documentOf(sender);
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
      const window = getMainWindow();
      // The document that started the sign-in shows the new account itself. If the page was reloaded meanwhile, its new
      // document found nobody signed in, so reload it.
      if (window && documentOf(window.webContents) !== askedBy)
        windows.reloadWindow(window, { ignoreCache: false, source: "sign-in" });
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
