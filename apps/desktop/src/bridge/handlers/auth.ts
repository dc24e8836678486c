/*
 * Serves token storage and browser sign-in to pages. Storage calls reach the authStorage component
 * only with a checked key. Both kinds of sign-in share one runner, so starting either replaces a
 * pending one of the other kind, and cancelling it or asking for its address concerns whichever is
 * active.
 */
import type { BridgeContext } from "../bridge-context.ts";
import { authChannels } from "../contract/auth.ts";
import { normalizeDesktopAuthStorageKey } from "./auth-requests.ts";
import { createBrowserSignIn } from "./browser-sign-in.ts";

const MANAGED_ENVIRONMENT_CONFIRMATION_PROVIDER = "google-managed-environment-confirmation";

export function serveAuth(context: BridgeContext): void {
  const { authStorage } = context.components;
  const browserSignIn = createBrowserSignIn(context);

  context.serve(authChannels, {
    getTokenStorageItem: (key) => authStorage.getItem(normalizeDesktopAuthStorageKey(key)),
    setTokenStorageItem: (key, value) => {
      // Blank and empty values pass, and are stored as they are. Only the key is trimmed.
      if (typeof value !== "string") throw new Error("Invalid desktop auth storage value.");
      return authStorage.setItem(normalizeDesktopAuthStorageKey(key), value);
    },
    removeTokenStorageItem: (key) => authStorage.removeItem(normalizeDesktopAuthStorageKey(key)),
    signInWithBrowser: (request, { sender }) => browserSignIn.run(request, "google", sender),
    confirmManagedEnvironmentWithBrowser: (request, { sender }) =>
      browserSignIn.run(request, MANAGED_ENVIRONMENT_CONFIRMATION_PROVIDER, sender),
    cancelSignInWithBrowser: () => browserSignIn.cancel(),
    getSignInBrowserUrl: () => browserSignIn.getOpenedUrl(),
  });
}
