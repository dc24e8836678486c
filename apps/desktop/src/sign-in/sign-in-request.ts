/*
 * Posts JSON to the control plane with `fetchWithSystemTrust` and returns a function that looks up
 * members of the answer. The whole body is read before the status is judged, because an error
 * message quotes it. Log lines go out before the request and after the answer, or a warning in
 * place of the second if a certificate fails.
 */
import { randomUUID } from "node:crypto";
import { readText } from "@orvane/forgebay-core/read-value";
import {
  describeCertificateFailure,
  fetchWithSystemTrust,
  findCertificateFailure,
} from "@orvane/forgebay-core/system-trust";
import { describeBlockedDesktopUrl } from "../security/desktop-security.ts";
import { resolveControlPlaneUrl } from "./control-plane-url.ts";
import { parsePrivateJson } from "./parse-private-json.ts";
import { throwIfSignalAborted } from "./sign-in-cancellation.ts";

/** Posts one step of a sign-in to the control plane and gives the texts of its answer, trimmed. */
export async function postSignInStep(request: {
  baseUrl: string;
  path: string;
  body: Record<string, string>;
  signal?: AbortSignal | null;
}): Promise<(member: string) => string> {
  const { baseUrl, body, path, signal } = request;
  const url = resolveControlPlaneUrl(path, baseUrl);
  const requestId = randomUUID();
  const fields = { method: "POST", path: url.pathname, requestId };
  const loggedUrl = describeBlockedDesktopUrl(url);
  console.info("[desktop-auth] control_plane_request", { ...fields, url: loggedUrl });

  let response: Response;
  let text: string;
  try {
    // The signal covers the reading of the body as well as the request itself.
    response = await fetchWithSystemTrust(url, {
      method: "POST",
      headers: { "x-request-id": requestId, "content-type": "application/json" },
      body: JSON.stringify(body),
      signal,
    });
    // Inside the `try`, so a connection that breaks off in the middle of the body is handled like
    // a failed request.
    text = await response.text();
  } catch (error) {
    // Keeps a cancellation from being reported as a network or certificate failure.
    throwIfSignalAborted(signal);
    const message = describeCertificateFailure(error, "quit and reopen Orvane");
    if (message === null) throw error;
    const tlsCode = findCertificateFailure(error)?.code;
    console.warn("[desktop-auth] control_plane_request_failed", { ...fields, tlsCode });
    // The cause keeps the original failure for whoever logs the error.
    throw new Error(message, { cause: error });
  }
  console.info("[desktop-auth] control_plane_response", { ...fields, status: response.status, url: loggedUrl });
  // With an empty body the message names the path: "Control plane error 503: /auth/signin/start".
  if (!response.ok) throw new Error(`Control plane error ${response.status}: ${text || path}`);

  // An empty body with a good status isn't an error here; the caller finds the members it needs
  // missing.
  const answer = text ? parsePrivateJson(text, "The control plane's answer") : {};
  return (member) => readText((answer as Record<string, unknown> | null)?.[member]);
}
