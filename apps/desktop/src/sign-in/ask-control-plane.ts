import { quoteAnswer } from "@orvane/forgebay-core/quote-answer";
import { readAnswerText } from "@orvane/forgebay-core/read-answer-text";
import { fetchWithSystemTrust } from "@orvane/forgebay-core/system-trust";

export interface ControlPlaneRequest {
  method: string;
  headers: Record<string, string>;
  body?: object;
  /** What the request holds for the control plane alone. */
  secrets: readonly string[];
  signal?: AbortSignal | null;
}

export interface ControlPlaneAnswer {
  isOk: boolean;
  status: number;
  /** Of a failure only what may stand in an error. */
  text: string;
}

/** Asks the control plane, and nobody to whom it points: they would get the secrets, and could answer with a session. */
export async function askControlPlane(url: URL, request: ControlPlaneRequest): Promise<ControlPlaneAnswer> {
  const { body, headers, method, secrets, signal } = request;
  const response = await fetchWithSystemTrust(url, {
    method,
    headers,
    ...(body && { body: JSON.stringify(body) }),
    redirect: "manual",
    signal,
  });
  const text = await readAnswerText(response);
  return { isOk: response.ok, status: response.status, text: response.ok ? text : quoteAnswer(text, secrets) };
}
