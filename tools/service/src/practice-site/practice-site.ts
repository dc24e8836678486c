import type { AuthenticationResponseJSON, RegistrationResponseJSON } from "@simplewebauthn/server";
import type { Account, PasskeyPrompt, SitePasskey } from "../model/model.ts";

export const PRACTICE_SITE = { name: "Tide Club", host: "tide-club.example", origin: "https://tide-club.example" };

export const PROMPT_LIFETIME_MS = 60_000;

/** The options that the site's page would pass to its browser. The library is loaded late: most runs never need it. */
export async function describePasskeyOptions(
  operation: PasskeyPrompt["operation"],
  { email, id, name }: Account,
): Promise<object> {
  const { generateAuthenticationOptions, generateRegistrationOptions } = await import("@simplewebauthn/server");
  const common = { rpID: PRACTICE_SITE.host, timeout: PROMPT_LIFETIME_MS };
  if (operation === "get") return generateAuthenticationOptions({ ...common, userVerification: "required" });
  return generateRegistrationOptions({
    ...common,
    rpName: PRACTICE_SITE.name,
    userID: Buffer.from(id),
    userName: email,
    userDisplayName: name,
    authenticatorSelection: { residentKey: "required", userVerification: "required" },
  });
}

/** Checks the browser's answer, as a site must. Throws if it is invalid. */
export async function checkPasskey(
  { operation, optionsJson }: PasskeyPrompt,
  credentialJson: string,
  known: SitePasskey | undefined,
): Promise<SitePasskey> {
  const { verifyAuthenticationResponse, verifyRegistrationResponse } = await import("@simplewebauthn/server");
  const response = JSON.parse(credentialJson) as AuthenticationResponseJSON & RegistrationResponseJSON;
  const expected = {
    response,
    expectedChallenge: JSON.parse(optionsJson).challenge as string,
    expectedOrigin: PRACTICE_SITE.origin,
    expectedRPID: PRACTICE_SITE.host,
  };
  if (operation === "create") {
    const { registrationInfo } = await verifyRegistrationResponse(expected);
    if (!registrationInfo) throw new Error("Its signature is wrong.");
    const { counter, id, publicKey } = registrationInfo.credential;
    return { counter, credentialId: id, publicKey: Buffer.from(publicKey).toString("base64url") };
  }
  if (response.id !== known?.credentialId) throw new Error("This passkey belongs to nobody here.");
  const publicKey = Buffer.from(known.publicKey, "base64url");
  const { authenticationInfo, verified } = await verifyAuthenticationResponse({
    ...expected,
    credential: { id: known.credentialId, publicKey, counter: known.counter },
  });
  if (!verified) throw new Error("Its signature is wrong.");
  return { ...known, counter: authenticationInfo.newCounter };
}
