/*
 * Checks which sign-in pages the AWS and Google Cloud clients let through to the service. Each
 * case prepares a real flow, builds a page from valid parameters with one change, and passes it to
 * authorize(). The service's mock never approves, so authorize() fails either way, and a page
 * counts as accepted if the mock was called at all.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { createDesktopAwsIdentityCenterOauth } from "../create-desktop-aws-identity-center-oauth.ts";
import { createDesktopGoogleCloudOauth } from "../create-desktop-google-cloud-oauth.ts";
import type { DesktopLoopbackOauthOptions } from "./create-desktop-loopback-oauth.ts";

beforeAll(() => void vi.spyOn(console, "info").mockReturnValue());
afterAll(() => void vi.restoreAllMocks());

const PKCE = {
  response_type: "code",
  client_id: "orvane",
  state: "s".repeat(43),
  code_challenge: "c".repeat(43),
  code_challenge_method: "S256",
};
const SCOPE = "openid email https://www.googleapis.com/auth/cloud-platform";
/**
 * The port 8443 shows that the service's callback isn't tied to the default port.
 */
const GOOGLE = {
  ...PKCE,
  redirect_uri: "https://service.example:8443/google-cloud/oauth/callback",
  scope: SCOPE,
  access_type: "offline",
  prompt: "consent",
};

/** Whether the client accepts the page and asks the service to approve it. */
async function accepts(page: (redirectUri: string) => string, region?: string): Promise<boolean> {
  let isAccepted = false;
  const options: DesktopLoopbackOauthOptions = {
    // Returns nothing, which isn't an approval, so no browser opens and no callback is awaited.
    async authorizeBrowserLaunch() {
      isAccepted = true;
    },
    completeAuthorization: async () => {},
    openExternalUrl: async () => {},
  };
  const oauth = region ? createDesktopAwsIdentityCenterOauth(options) : createDesktopGoogleCloudOauth(options);
  const { flowId, redirectUri } = await oauth.prepare({ region: region ?? "" });
  const request = { attemptId: "a", authorizationUrl: page(redirectUri), flowId };
  // The code is the same whether the client or the service refuses, so only the flag tells them
  // apart.
  await expect(oauth.authorize(request)).rejects.toMatchObject({ code: "authorization_url_rejected" });
  // After a refusal by the client the flow is still open and would keep its port.
  await oauth.close();
  return isAccepted;
}

// Port 443 is the default for HTTPS and disappears in parsing, while 8443 stays and is refused.
// Spaces and capitals around the region don't matter. Regions in China have their own domain, so
// "cn-north-1" passes only with ".com.cn".
test.each<[boolean, string, string, Record<string, string>?]>([
  [true, "us-east-1", "https://oidc.us-east-1.amazonaws.com:443/authorize"],
  [true, " EU-Central-1 ", " https://oidc.eu-central-1.amazonaws.com/authorize"],
  [true, "cn-north-1", "https://oidc.cn-north-1.amazonaws.com.cn/authorize"],
  [false, "cn-north-1", "https://oidc.cn-north-1.amazonaws.com/authorize"],
  [false, "us-east-1", "https://oidc.us-west-2.amazonaws.com/authorize"],
  [false, "us-east-1", "https://oidc.us-east-1.amazonaws.com:8443/authorize"],
  [false, "us-east-1", "https://me@oidc.us-east-1.amazonaws.com/authorize"],
  [false, "us-east-1", "https://oidc.us-east-1.amazonaws.com/authorize/"],
  [false, "us-east-1", "https://oidc.us-east-1.amazonaws.com/authorize", { scopes: "sso:account:access openid" }],
  [
    false,
    "us-east-1",
    "https://oidc.us-east-1.amazonaws.com/authorize",
    { redirect_uri: "http://localhost:1/oauth/callback" },
  ],
])("the AWS page is accepted: %s, for the region %s at %s %j", async (isRight, region, page, change) => {
  // The change comes last and replaces the valid value of the same name, even the listener's
  // address.
  const params = (redirect_uri: string) => ({ ...PKCE, redirect_uri, scopes: "sso:account:access", ...change });
  expect(await accepts((redirectUri) => `${page}?${new URLSearchParams(params(redirectUri))}`, region)).toBe(isRight);
});

test("refuses invalid names of AWS regions", async () => {
  const options = {
    authorizeBrowserLaunch: async () => {},
    completeAuthorization: async () => {},
    openExternalUrl: async () => {},
  };
  const { prepare } = createDesktopAwsIdentityCenterOauth(options);
  // "us-east" has no number at the end, "us-1" no middle part, and the third holds a dot and a
  // slash. prepare() fails before it starts a listener, so there is nothing to close.
  for (const region of ["us-east", "us-1", "us-east-1.evil.example/", ""])
    await expect(prepare({ region })).rejects.toMatchObject({ code: "flow_unavailable" });
});

// The first row is the unchanged page, so each refusal below is due to its one change. The code
// challenge with "=" still has 43 characters: the character is wrong, not the length.
test.each<[boolean, Record<string, string>, string?]>([
  [true, {}],
  [false, {}, "#fragment"],
  [false, {}, `&state=${PKCE.state}`],
  [false, { hd: "orvane.example" }],
  [false, { state: "s".repeat(42) }],
  [false, { code_challenge: `${"c".repeat(42)}=` }],
  [false, { client_id: "c".repeat(1_025) }],
  [false, { client_id: "orvane " }],
  [false, { client_id: "o".repeat(8_192) }],
  [false, { scope: SCOPE.replace(" ", "  ") }],
  [false, { access_type: "online" }],
  [false, { prompt: "consent select_account" }],
  [false, { redirect_uri: "http://service.example/google-cloud/oauth/callback" }],
  [false, { redirect_uri: "https://service.example/google-cloud/oauth/callback/" }],
  [false, { redirect_uri: "https://service.example/google-cloud/oauth/callback?to=me" }],
  [false, { redirect_uri: "https://me@service.example/google-cloud/oauth/callback" }],
])("the Google page is accepted: %s, with %j%s", async (isRight, change, end = "") => {
  // The end is added after encoding, so it can repeat a parameter or add a fragment, which an
  // object of parameters can't express.
  const query = new URLSearchParams({ ...GOOGLE, ...change });
  expect(await accepts(() => `https://accounts.google.com/o/oauth2/v2/auth?${query}${end}`)).toBe(isRight);
});
