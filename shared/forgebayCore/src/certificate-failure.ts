/*
 * Recognises TLS certificate errors and turns them into text for the user. An error is followed
 * through its chain of causes until a code is found in the table, and the kind stored there
 * selects the message. The search covers causes because network calls often wrap the original
 * error in a more general one, as `fetch` does in Node.
 */
import { isObject } from "./read-value.ts";

export type CertificateFailureKind = "expired" | "hostname" | "revoked" | "untrusted";

export interface CertificateFailure {
  code: string;
  kind: CertificateFailureKind;
}

/**
 * The key type is `unknown` so that a `code` of any type can be looked up without a check. A
 * certificate that isn't valid yet counts as "expired", since a wrong clock can cause either and
 * one text covers both.
 */
const CERTIFICATE_FAILURE_KINDS = new Map<unknown, CertificateFailureKind>([
  ["CERT_HAS_EXPIRED", "expired"],
  ["CERT_NOT_YET_VALID", "expired"],
  ["CERT_REVOKED", "revoked"],
  ["ERR_TLS_CERT_ALTNAME_INVALID", "hostname"],
  ["CERT_UNTRUSTED", "untrusted"],
  ["DEPTH_ZERO_SELF_SIGNED_CERT", "untrusted"],
  ["SELF_SIGNED_CERT_IN_CHAIN", "untrusted"],
  ["UNABLE_TO_GET_ISSUER_CERT", "untrusted"],
  ["UNABLE_TO_GET_ISSUER_CERT_LOCALLY", "untrusted"],
  ["UNABLE_TO_VERIFY_LEAF_SIGNATURE", "untrusted"],
]);

/** Looks for a certificate failure in an error and its causes. */
export function findCertificateFailure(value: unknown): CertificateFailure | null {
  let error = value;
  // Ends at the first cause that isn't an object, which includes a missing one. The outermost
  // known code wins.
  while (isObject(error)) {
    const { code, cause } = error as { code?: unknown; cause?: unknown };
    const kind = CERTIFICATE_FAILURE_KINDS.get(code);
    // The table has only string keys, so a match proves that `code` is a string.
    if (kind) return { code: code as string, kind };
    error = cause;
  }
  return null;
}

/**
 * Expired, revoked and mismatched certificates give false, as do errors without a known code.
 */
export function isUntrustedCertificateError(value: unknown): boolean {
  return findCertificateFailure(value)?.kind === "untrusted";
}

/** The text for the user, or null when the failure is about something else than a certificate. */
export function describeCertificateFailure(error: unknown, nextStep: string): string | null {
  switch (findCertificateFailure(error)?.kind) {
    case "untrusted":
      // `nextStep` completes the sentence after "then", so it must be a phrase without a final
      // full stop, such as "try again". The other texts don't use it.
      return `Orvane couldn't verify this network's security certificate. If your company inspects network traffic, ask your IT team to install its certificate on this computer, then ${nextStep}.`;
    case "expired":
      return "The security certificate used to reach Orvane has expired or isn't valid yet. Check this computer's date and time, then try again.";
    case "hostname":
      return "This network's security certificate doesn't match Orvane, so the connection was blocked. Try another network, or ask your IT team to allow Orvane.";
    case "revoked":
      return "The security certificate used to reach Orvane has been revoked, so the connection was blocked. Try another network, or ask your IT team to replace the certificate.";
    default:
      return null;
  }
}
