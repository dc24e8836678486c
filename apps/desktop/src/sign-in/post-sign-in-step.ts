/*
 * Sends one JSON request of a sign-in and turns the answer into a reader for its members. The
 * address is resolved first, then the request is logged, sent through `askControlPlane` and logged
 * again with its status. Cancellation, certificate trouble, an error status and invalid JSON each
 * end in an error of their own.
 */
import { randomUUID } from "node:crypto";
import { readText } from "@orvane/forgebay-core/read-value";
import { describeCertificateFailure, findCertificateFailure } from "@orvane/forgebay-core/system-trust";
import { describeBlockedDesktopUrl } from "../security/desktop-security.ts";
import { askControlPlane, type ControlPlaneAnswer } from "./ask-control-plane.ts";
import { resolveControlPlaneUrl } from "./control-plane-url.ts";
import { parsePrivateJson } from "./parse-private-json.ts";
import { throwIfSignalAborted } from "./sign-in-cancellation.ts";

/** Posts one step of a sign-in to the control plane. Returns a function that reads the answer's texts, trimmed. */
export async function postSignInStep(request: {
  baseUrl: string;
  path: string;
  body: Record<string, string>;
  /**
   * Texts to keep out of a quoted answer, which can become part of an error message below.
   */
  secrets: readonly string[];
  signal?: AbortSignal | null;
}): Promise<(member: string) => string> {
  const { baseUrl, body, path, secrets, signal } = request;
  const url = resolveControlPlaneUrl(path, baseUrl);
  // Goes into the header and each log line, which ties them together.
  const requestId = randomUUID();
  const fields = { method: "POST", path: url.pathname, requestId };
  const loggedUrl = describeBlockedDesktopUrl(url);
  console.info("[desktop-auth] control_plane_request", { ...fields, url: loggedUrl });

  let answer: ControlPlaneAnswer;
  try {
    answer = await askControlPlane(url, {
      method: "POST",
      headers: { "x-request-id": requestId, "content-type": "application/json" },
      body,
      secrets,
      signal,
    });
  } catch (error) {
    // Must come first: an abort also makes the request fail, and callers expect the cancellation
    // error.
    throwIfSignalAborted(signal);
    const message = describeCertificateFailure(error, "quit and reopen Orvane");
    // Null means that the certificate isn't to blame, so the error passes on unchanged.
    if (message === null) throw error;
    const tlsCode = findCertificateFailure(error)?.code;
    console.warn("[desktop-auth] control_plane_request_failed", { ...fields, tlsCode });
    throw new Error(message, { cause: error });
  }
  const { isOk, status, text } = answer;
  console.info("[desktop-auth] control_plane_response", { ...fields, status, url: loggedUrl });
  if (!isOk) throw new Error(`Control plane error ${status}: ${text || path}`);

  // An empty answer reads as one without members, and the `?.` below does the same for a JSON
  // `null`.
  const members = text ? parsePrivateJson(text, "The control plane's answer") : {};
  return (member) => readText((members as Record<string, unknown> | null)?.[member]);
}
