import { quoteAnswer } from "@orvane/forgebay-core/quote-answer";
import { readAnswerText } from "@orvane/forgebay-core/read-answer-text";
import { fetchWithSystemTrust } from "@orvane/forgebay-core/system-trust";

const TIMEOUT_MS = 2 * 60_000;

export interface ControlPlaneRequest {
  method: string;
  headers: Record<string, string>;
  body?: object;
  /** The secrets in the request, which are left out of a failure's text. */
  secrets: readonly string[];
  signal?: AbortSignal | null;
}

export interface ControlPlaneAnswer {
  isOk: boolean;
  status: number;
  /** The answer's text. For a failure, only its beginning, without the request's secrets. */
  text: string;
}

/**
 * Sends a request to the control plane. Follows no redirect: another server would get the secrets, and could answer
 * with a session.
 */
export async function askControlPlane(url: URL, request: ControlPlaneRequest): Promise<ControlPlaneAnswer> {
  const { body, headers, method, secrets, signal } = request;
  const limit = new AbortController();
  const timeOut = () => limit.abort(new Error(`Control plane request timed out after ${TIMEOUT_MS}ms.`));
  const timer = setTimeout(timeOut, TIMEOUT_MS);
  try {
    const response = await fetchWithSystemTrust(url, {
      method,
      headers,
      ...(body && { body: JSON.stringify(body) }),
      redirect: "manual",
      signal: signal ? AbortSignal.any([signal, limit.signal]) : limit.signal,
    });
    const text = await readAnswerText(response);
    return { isOk: response.ok, status: response.status, text: response.ok ? text : quoteAnswer(text, secrets) };
  } finally {
    clearTimeout(timer);
  }
}
