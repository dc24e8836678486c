/*
 * Connects a person's AWS and Google Cloud accounts through an OAuth authorization code with PKCE.
 * For each provider, a start call creates an attempt, a launch call confirms its address and
 * records where to return, and a completion call trades the code for tokens. The attempt is kept
 * in the model between these calls and holds the verifier and state that the completion needs. The
 * providers share the handling of attempts and differ in addresses, parameters and the exchange
 * itself.
 */
import { randomBytes, randomUUID } from "node:crypto";
import { GOOGLE, resolveAwsIdentityCenterOrigin } from "@orvane/forgebay-core/provider-addresses";
import { isFilledText, isRecord, type JsonRecord, readRecord } from "@orvane/forgebay-core/read-value";
import type { ConnectionAttempt, OutsideAccounts } from "../../model/model.ts";
import { createCodeChallenge } from "../../providers/authorization-codes.ts";
import { AWS_CLIENT_ID } from "../../providers/aws.ts";
import { GOOGLE_CALLBACK_URL, GOOGLE_CLIENT_ID, GOOGLE_TOKEN_URL } from "../../providers/google.ts";
import {
  action,
  BackendError,
  type BackendFunctions,
  type CallContext,
  type FunctionArguments,
  mutation,
  requireArguments,
  requireViewer,
} from "../backend-function.ts";

const ATTEMPT_MS = 10 * 60_000;
/**
 * The pattern is anchored at both ends: plain http, the IPv4 loopback address, an explicit port
 * and exactly this path. The host name localhost, a missing port or a query string after the path
 * is refused.
 */
const isLoopbackCallback = (value: unknown): value is string =>
  isFilledText(value) && /^http:\/\/127\.0\.0\.1:\d+\/oauth\/callback$/.test(value);
const LAUNCH = { attemptId: isFilledText, authorizationUrl: isFilledText };
const OUTCOME = { attemptId: isFilledText, result: isRecord };

/** People's accounts at AWS and Google Cloud. The web application starts a sign-in; the client reports its result. */
export const outsideAccountFunctions: BackendFunctions = {
  "awsIdentityCenterPkce:startForViewer": mutation(
    { region: isFilledText, redirectUri: isFilledText },
    (context, { redirectUri, region }) => {
      return begin(context, { account: "aws", region }, `${resolveAwsIdentityCenterOrigin(region)}/authorize`, {
        client_id: AWS_CLIENT_ID,
        redirect_uri: redirectUri,
        scopes: "sso:account:access",
      });
    },
  ),

  "awsIdentityCenterPkceNode:authorizePkceBrowserLaunchForViewer": action(
    { ...LAUNCH, redirectUri: isFilledText },
    (context, args) => {
      const attempt = findAttempt(context, args, "aws");
      const { authorizationUrl } = attempt;
      // Read from the stored address, not from the arguments, so that the token exchange later
      // repeats the redirect address the sign-in page was given. The check below then requires the
      // client to send the same values.
      const redirectUri = new URL(authorizationUrl).searchParams.get("redirect_uri");
      requireArguments(args, { attemptId: isFilledText, authorizationUrl, redirectUri });
      attempt.returnUri = redirectUri;
      return { authorizationUrl };
    },
  ),

  "awsIdentityCenterPkceNode:completePkceAuthorizationForViewer": action(OUTCOME, (context, args) =>
    complete(context, findAttempt(context, args, "aws"), args, async ({ codeVerifier, region, returnUri }, code) => {
      // AWS takes camel-case fields, while Google below takes a form with underscores. The region
      // is set because an AWS attempt can't be started without one. The redirect address must
      // equal the one in the authorization request, or the provider refuses the code.
      const tokens = await context.askProvider(`${resolveAwsIdentityCenterOrigin(region!)}/token`, {
        clientId: AWS_CLIENT_ID,
        grantType: "authorization_code",
        code,
        codeVerifier,
        redirectUri: returnUri,
      });
      return { ...tokens, name: `IAM Identity Center in ${region}`, refreshToken: tokens.body.refreshToken };
    }),
  ),

  "googleCloud:startForViewer": mutation({ redirectUri: isFilledText }, (context) =>
    begin(context, { account: "googleCloud", region: null }, `${GOOGLE.accounts}/o/oauth2/v2/auth`, {
      client_id: GOOGLE_CLIENT_ID,
      redirect_uri: GOOGLE_CALLBACK_URL,
      scope: `openid email ${GOOGLE.api}/auth/cloud-platform`,
      access_type: "offline",
      prompt: "consent",
    }),
  ),

  "googleCloudActions:authorizeBrowserLaunchForViewer": action(
    { ...LAUNCH, returnUri: isLoopbackCallback },
    (context, args) => {
      const attempt = findAttempt(context, args, "googleCloud");
      const { authorizationUrl } = attempt;
      // Compares the address with the stored one. The action has already checked that returnUri is
      // a loopback callback, so here it need only be present.
      requireArguments(args, { attemptId: isFilledText, authorizationUrl, returnUri: isFilledText });
      // Google redirects to the fixed callback address, so the client's own loopback address is
      // not part of the authorization URL and has to be remembered here.
      attempt.returnUri = args.returnUri;
      return { authorizationUrl };
    },
  ),

  "googleCloudActions:completeAuthorizationForViewer": action(OUTCOME, (context, args) =>
    complete(context, findAttempt(context, args, "googleCloud"), args, async ({ codeVerifier }, code) => {
      // Sends the fixed callback address, not the attempt's returnUri, because that is what the
      // authorization request named.
      const form = {
        client_id: GOOGLE_CLIENT_ID,
        grant_type: "authorization_code",
        code,
        code_verifier: codeVerifier,
        redirect_uri: GOOGLE_CALLBACK_URL,
      };
      const tokens = await context.askProvider(GOOGLE_TOKEN_URL, new URLSearchParams(form));
      return { ...tokens, name: readEmail(tokens.body.id_token), refreshToken: tokens.body.refresh_token };
    }),
  ),
};

/** The names of the viewer's connected accounts; null where there is none. */
export function describeOutsideAccounts(context: CallContext): Record<keyof OutsideAccounts, string | null> {
  // A viewer who has never connected anything has no entry, and the empty object then yields null
  // for both accounts.
  const { aws, googleCloud } = context.model.outsideAccounts[requireViewer(context).id] ?? {};
  return { aws: aws?.name ?? null, googleCloud: googleCloud?.name ?? null };
}

/**
 * Creates an attempt for the viewer and the address of the provider's sign-in page. The caller
 * supplies the page and the provider's own parameters; what PKCE needs is added here.
 */
function begin(
  context: CallContext,
  attempt: Pick<ConnectionAttempt, "account" | "region">,
  page: string,
  params: Record<string, string>,
): { attemptId: string; authorizationUrl: string } {
  const { id: ownerId } = requireViewer(context);
  // Each value is 32 random bytes, which base64url turns into 43 characters, the shortest verifier
  // that PKCE permits. The empty defaults only satisfy the type checker, since map returns two
  // strings.
  const [codeVerifier = "", state = ""] = [randomBytes(32), randomBytes(32)].map((bytes) =>
    bytes.toString("base64url"),
  );
  const authorizationUrl = new URL(page);
  // The caller's parameters are spread before state and the code challenge, so they can't replace
  // these.
  authorizationUrl.search = new URLSearchParams({
    response_type: "code",
    ...params,
    state,
    code_challenge: createCodeChallenge(codeVerifier),
    code_challenge_method: "S256",
  }).toString();
  // The verifier stays in the model. The client gets the attempt's id and the address, which
  // contains only the challenge derived from the verifier.
  const begun: ConnectionAttempt = {
    ...attempt,
    attemptId: randomUUID(),
    ownerId,
    authorizationUrl: authorizationUrl.href,
    codeVerifier,
    state,
    returnUri: null,
    expiresAt: context.now + ATTEMPT_MS,
  };
  context.model.connectionAttempts.push(begun);
  return { attemptId: begun.attemptId, authorizationUrl: begun.authorizationUrl };
}

function findAttempt(
  context: CallContext,
  { attemptId }: FunctionArguments,
  account: ConnectionAttempt["account"],
): ConnectionAttempt {
  const { id } = requireViewer(context);
  // The account is compared too, so an AWS attempt can't be finished through the Google Cloud
  // functions or the other way round.
  const attempt = context.model.connectionAttempts.find(
    (each) => each.attemptId === attemptId && each.ownerId === id && each.account === account,
  );
  if (!attempt) throw new BackendError("This sign-in no longer exists.");
  return attempt;
}

/** Ends the attempt even if it fails, since an authorization code works only once. */
async function complete(
  context: CallContext,
  attempt: ConnectionAttempt,
  args: FunctionArguments,
  exchange: (
    attempt: ConnectionAttempt,
    code: string,
  ) => Promise<{ status: number; name: string; refreshToken: unknown }>,
): Promise<{ state: string; failureCode?: string }> {
  // Separates the kind from the other fields, which hold a code after success or a reason after a
  // refusal.
  const { kind, ...result } = readRecord(args.result) as JsonRecord & { kind?: string };
  const { account, expiresAt, ownerId, state } = attempt;
  const expected = kind === "code" ? { code: isFilledText } : { reason: isFilledText };
  // The state must equal the one issued for this attempt, and any kind other than "code" must be
  // "denied" with a reason. This runs before the attempt is removed, so a mismatched result throws
  // and leaves the attempt open.
  requireArguments(args, {
    attemptId: isFilledText,
    result: { kind: kind === "code" ? kind : "denied", state, ...expected },
  });
  const { model, now } = context;
  // Removed before the exchange is awaited, so a second completion that arrives meanwhile no
  // longer finds the attempt.
  model.connectionAttempts.splice(model.connectionAttempts.indexOf(attempt), 1);
  // An attempt is still accepted at the exact moment of its expiry. One begun at 0 ms works up to
  // and including 600,000 ms.
  if (expiresAt < now) return { state: "expired", failureCode: "attempt_expired" };
  if (kind !== "code") return { state: "failed", failureCode: String(result.reason) };
  // Any failure inside the exchange, including a token that can't be parsed, becomes null here and
  // is reported as an unreachable provider. An answer with another status than 200 does not throw
  // and is handled separately below.
  const tokens = await exchange(attempt, String(result.code)).catch(() => null);
  if (!tokens) return { state: "failed", failureCode: "provider_unreachable" };
  if (tokens.status !== 200) return { state: "failed", failureCode: "code_refused" };
  // Keeps the person's account at the other provider and replaces an earlier connection to the
  // same one.
  model.outsideAccounts[ownerId] = {
    ...model.outsideAccounts[ownerId],
    [account]: { name: tokens.name, refreshToken: String(tokens.refreshToken) },
  };
  return { state: "connected" };
}

/**
 * Takes the email from the claims, the second of the token's dot-separated parts. If there is no
 * token, as when the code is refused, the claims are empty and "{}" is parsed instead. Without
 * that fallback the parse would throw, and complete would report an unreachable provider instead
 * of a refused code.
 */
function readEmail(idToken: unknown): string {
  const [, claims = ""] = String(idToken).split(".");
  return String(readRecord(JSON.parse(Buffer.from(claims, "base64url").toString() || "{}")).email);
}
