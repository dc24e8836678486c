import { event, request } from "./channel.ts";
import { nothing } from "./event-readers.ts";

/** `desktopAuth` */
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
  /** The page then keeps its tokens under the active one of several accounts. */
  supportsAccountSwitching: true,
  ...authChannels,
};

/** The tokens stay in the token store, under the page's keys. */
export interface DesktopBrowserSignInRequest {
  controlPlaneUrl?: string;
  tokenStorageKey: string;
  refreshTokenStorageKey: string;
}
