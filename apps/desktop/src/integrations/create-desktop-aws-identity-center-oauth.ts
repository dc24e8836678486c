/*
 * Supplies the AWS part of a browser sign-in that ends at a listener on this computer. The shared
 * loopback client runs the flow and takes its texts, pages and two checks from the AWS object.
 * prepare() turns the requested region into the flow's context, and authorize() later derives from
 * that context the one address that the sign-in page may have.
 */
import { resolveAwsIdentityCenterOrigin } from "@orvane/forgebay-core/provider-addresses";
import { readText } from "@orvane/forgebay-core/read-value";
import {
  createDesktopLoopbackOauth,
  type DesktopLoopbackOauth,
  type DesktopLoopbackOauthOptions,
} from "./loopback-oauth/create-desktop-loopback-oauth.ts";
import type { DesktopLoopbackOauthProvider } from "./loopback-oauth/desktop-loopback-oauth-provider.ts";
import { readAuthorizationUrl } from "./loopback-oauth/read-authorization-url.ts";
import { renderLoopbackOauthPage } from "./loopback-oauth/render-loopback-oauth-page.ts";

interface Region {
  region: string;
}

/** Signs the user in to AWS through IAM Identity Center. */
export function createDesktopAwsIdentityCenterOauth(
  options: DesktopLoopbackOauthOptions,
): DesktopLoopbackOauth<Region> {
  return createDesktopLoopbackOauth({ ...options, provider: AWS });
}

const AWS: DesktopLoopbackOauthProvider<Region, Region> = {
  logTag: "[desktop-aws-identity-center-oauth]",
  errorName: "DesktopAwsIdentityCenterOauthError",
  messages: {
    authorization_url_rejected: "Orvane could not verify the AWS sign-in address.",
    browser_open_failed: "Orvane could not open AWS sign-in in your browser.",
    callback_invalid: "AWS sign-in returned an invalid response.",
    callback_timeout: "AWS sign-in timed out.",
    canceled: "AWS sign-in was canceled.",
    flow_unavailable: "AWS sign-in is no longer available.",
    listener_unavailable: "Orvane could not receive AWS sign-in on this computer.",
    superseded: "A newer AWS sign-in replaced this one.",
  },
  pages: {
    complete: renderLoopbackOauthPage({
      title: "AWS sign-in complete",
      body: "You can close this window and return to Orvane.",
    }),
    incomplete: renderLoopbackOauthPage({
      title: "AWS sign-in did not complete",
      body: "Return to Orvane to try again or use a sign-in code.",
    }),
    rejected: renderLoopbackOauthPage({
      title: "This request was not accepted",
      body: "Return to Orvane and start AWS sign-in again.",
    }),
  },
  normalizePrepareRequest(request) {
    const region = readText(request.region).toLowerCase();
    // The region becomes part of the page's address, so dots and slashes must not get through. It
    // takes two letters, at least one middle part and a final number: "us-east-1" passes, while
    // "us-1" has no middle part. Null makes prepare() fail with flow_unavailable before a listener
    // starts.
    return /^[a-z]{2}(?:-[a-z0-9]+)+-[0-9]+$/.test(region) ? { region } : null;
  },
  validateAuthorizationUrl: ({ authorizationUrl, context: { region }, redirectUri }) =>
    readAuthorizationUrl(authorizationUrl, `${resolveAwsIdentityCenterOrigin(region)}/authorize`, {
      // This must be the flow's own listener, port included, or the browser would return to an
      // address where this flow isn't waiting.
      redirect_uri: (value) => value === redirectUri,
      scopes: (value) => value === "sso:account:access",
    }),
};
