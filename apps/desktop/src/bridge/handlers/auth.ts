import type { BridgeContext } from "../bridge-context.ts";
import { authChannels } from "../contract/auth.ts";
import { normalizeDesktopAuthStorageKey } from "./auth-requests.ts";
import { createBrowserSignIn } from "./browser-sign-in.ts";

const MANAGED_ENVIRONMENT_CONFIRMATION_PROVIDER = "google-managed-environment-confirmation";

export function serveAuth({ components, serve }: BridgeContext): void {
  const { authStorage } = components;
  const browserSignIn = createBrowserSignIn(components);

  serve(authChannels, {
    getTokenStorageItem: (key) => authStorage.getItem(normalizeDesktopAuthStorageKey(key)),
    setTokenStorageItem: (key, value) => {
      if (typeof value !== "string") throw new Error("Invalid desktop auth storage value.");
      return authStorage.setItem(normalizeDesktopAuthStorageKey(key), value);
    },
    removeTokenStorageItem: (key) => authStorage.removeItem(normalizeDesktopAuthStorageKey(key)),
    signInWithBrowser: (request) => browserSignIn.run(request, "google"),
    confirmManagedEnvironmentWithBrowser: (request) =>
      browserSignIn.run(request, MANAGED_ENVIRONMENT_CONFIRMATION_PROVIDER),
    cancelSignInWithBrowser: () => browserSignIn.cancel(),
    getSignInBrowserUrl: () => browserSignIn.getOpenedUrl(),
  });
}
