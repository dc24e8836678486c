import { event, request } from "./channel.ts";
import { nothing } from "./event-readers.ts";

/** Channels that `desktopAuth` offers to the page directly. */
export const authChannels = {
  getTokenStorageItem: request<(key: string) => string | null>("desktop-auth:get-token-storage-item", 1),
  setTokenStorageItem: request<(key: string, value: string) => void>("desktop-auth:set-token-storage-item", 2),
  removeTokenStorageItem: request<(key: string) => void>("desktop-auth:remove-token-storage-item", 1),
  signInWithBrowser: request<(request: DesktopBrowserSignInRequest) => void>("desktop-auth:sign-in-with-browser", 1),
  confirmManagedEnvironmentWithBrowser: request<(request: DesktopBrowserSignInRequest) => void>(
    "desktop-auth:confirm-managed-environment-with-browser",
    1,
  ),
  cancelSignInWithBrowser: request<() => boolean>("desktop-auth:cancel-sign-in-with-browser"),
  getSignInBrowserUrl: request<() => string | null>("desktop-auth:get-sign-in-browser-url"),
  subscribeSignOutRequested: event("desktop-auth:request-sign-out", nothing),
};

export const authObject = {
  /** Lets the page offer several accounts. It then stores its tokens under the active account. */
  supportsAccountSwitching: true,
  ...authChannels,
};

/** The keys under which the client stores the new tokens, for the page to read. */
export interface DesktopBrowserSignInRequest {
  controlPlaneUrl?: string;
  tokenStorageKey: string;
  refreshTokenStorageKey: string;
}
