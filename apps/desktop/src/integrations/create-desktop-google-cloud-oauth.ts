/*
 * Supplies the Google Cloud part of a browser sign-in run by the shared loopback client. Unlike a
 * provider that redirects straight to this computer, Google is given an HTTPS callback on the
 * service. The check of the page therefore can't compare that address with the flow's listener,
 * and judges only its form. Scope, access type and prompt must match fixed values.
 */
import { GOOGLE } from "@orvane/forgebay-core/provider-addresses";
import {
  createDesktopLoopbackOauth,
  type DesktopLoopbackOauth,
  type DesktopLoopbackOauthOptions,
} from "./loopback-oauth/create-desktop-loopback-oauth.ts";
import type { DesktopLoopbackOauthProvider } from "./loopback-oauth/desktop-loopback-oauth-provider.ts";
import { readAuthorizationUrl } from "./loopback-oauth/read-authorization-url.ts";
import { renderLoopbackOauthPage } from "./loopback-oauth/render-loopback-oauth-page.ts";

const AUTHORIZATION_PAGE = `${GOOGLE.accounts}/o/oauth2/v2/auth`;
const OAUTH_CALLBACK_PATH = "/google-cloud/oauth/callback";
/**
 * Compared as one string, so the order of the scopes and the single spaces between them matter.
 */
const REQUESTED_SCOPE = `openid email ${GOOGLE.api}/auth/cloud-platform`;

/** Connects the user's Google Cloud. Google sends the browser to the service, which sends it on to this computer. */
export function createDesktopGoogleCloudOauth(options: DesktopLoopbackOauthOptions): DesktopLoopbackOauth<object> {
  return createDesktopLoopbackOauth({ ...options, provider: GOOGLE_CLOUD });
}

const GOOGLE_CLOUD: DesktopLoopbackOauthProvider<object, object> = {
  logTag: "[desktop-google-cloud-oauth]",
  errorName: "DesktopGoogleCloudOauthError",
  messages: {
    authorization_url_rejected: "Orvane could not verify the Google Cloud sign-in address.",
    browser_open_failed: "Orvane could not open Google Cloud sign-in in your browser.",
    callback_invalid: "Google Cloud sign-in returned an invalid response.",
    callback_timeout: "Google Cloud sign-in timed out.",
    canceled: "Google Cloud sign-in was canceled.",
    flow_unavailable: "Google Cloud sign-in is no longer available.",
    listener_unavailable: "Orvane could not receive Google Cloud sign-in on this computer.",
    superseded: "A newer Google Cloud sign-in replaced this one.",
  },
  pages: {
    complete: renderLoopbackOauthPage({
      title: "Google Cloud is connected",
      body: "You can close this window and return to Orvane.",
    }),
    incomplete: renderLoopbackOauthPage({
      title: "Google Cloud sign-in did not finish",
      body: "Return to Orvane to try again.",
    }),
    rejected: renderLoopbackOauthPage({
      title: "This request was not accepted",
      body: "Return to Orvane and connect Google Cloud again.",
    }),
  },
  // There is nothing to remember for the flow, but the result must still be an object, because
  // null would refuse the request.
  normalizePrepareRequest: () => ({}),
  validateAuthorizationUrl: ({ authorizationUrl }) =>
    readAuthorizationUrl(authorizationUrl, AUTHORIZATION_PAGE, {
      redirect_uri: isOauthCallbackUrl,
      scope: (value) => value === REQUESTED_SCOPE,
      // Google issues a refresh token only for offline access, and the consent prompt makes it
      // issue one again to a user who agreed before.
      access_type: (value) => value === "offline",
      prompt: (value) => value === "consent",
    }),
};

/** Allows any host, since the service may use several. */
function isOauthCallbackUrl(value: string): boolean {
  const url = URL.parse(value);
  // An unparsable value gives null, whose protocol is undefined, so it fails here too. The path
  // must match to the last character: a slash at the end is refused.
  if (url?.protocol !== "https:" || url.pathname !== OAUTH_CALLBACK_PATH) return false;
  return !(url.username || url.password || url.search || url.hash);
}
