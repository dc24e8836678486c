/*
 * Checks a ceremony's result against its prompt before anything else relies on it. The
 * credential's JSON is parsed, the client data inside it is decoded, and its type, origin and
 * challenge are compared with those of the prompt.
 */
import { constantTimeEqualBase64Url } from "@orvane/forgebay-core/machine-protocols/control-auth-messages";
import { decodeBase64Url } from "@orvane/forgebay-core/machine-protocols/encoding";
import { asRecord } from "@orvane/forgebay-core/read-value";
import { parseRecord } from "./parse-record.ts";
import type { DesktopPasskeyPrompt } from "./read-passkey-prompt.ts";

/** Whether a credential answers exactly this prompt. The site itself checks the signature. */
export function validateDesktopPasskeyCredential({
  credentialJson,
  operation,
  options,
  origin,
}: Pick<DesktopPasskeyPrompt, "operation" | "options" | "origin"> & { credentialJson: string }): boolean {
  const credential = parseRecord(credentialJson);
  if (credential?.type !== "public-key" || typeof credential.id !== "string" || credential.id === "") return false;
  // The length of these decoded bytes is what the final comparison expects, so the null check has
  // to stay first in the chain below.
  const challenge = decodeBase64Url(options.challenge);
  const clientDataBytes = decodeBase64Url(asRecord(credential.response)?.clientDataJSON);
  const clientData = clientDataBytes && parseRecord(Buffer.from(clientDataBytes).toString());
  // `crossOrigin` has to be literally false: client data that leaves it out is refused too.
  return (
    challenge !== null &&
    clientData !== null &&
    clientData.type === (operation === "create" ? "webauthn.create" : "webauthn.get") &&
    clientData.origin === origin &&
    clientData.crossOrigin === false &&
    !Object.hasOwn(clientData, "topOrigin") &&
    constantTimeEqualBase64Url(clientData.challenge, options.challenge, challenge.length)
  );
}
