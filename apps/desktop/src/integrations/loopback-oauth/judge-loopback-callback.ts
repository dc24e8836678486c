import type { IncomingMessage } from "node:http";
import { isPageVisit } from "@orvane/forgebay-core/is-page-visit";
import { isSameSecret } from "@orvane/forgebay-core/is-same-secret";
import { isBoundedOpaqueValue } from "./is-bounded-opaque-value.ts";

export const MAX_LOOPBACK_CALLBACK_TARGET_LENGTH = 8_192;
const MAX_ERROR_LENGTH = 256;
const ALLOWED_CALLBACK_PARAMS = ["code", "error", "error_description", "error_uri", "state"];

export type LoopbackOauthCallbackResult =
  | { kind: "code"; code: string; state: string }
  | { kind: "denied"; reason: "access_denied" | "provider_error"; state: string };

export interface CallbackVerdict {
  status: number;
  /** How the flow ends: with this result, or because the callback is malformed. Absent if the flow goes on waiting. */
  outcome?: LoopbackOauthCallbackResult | "malformed";
}

/**
 * Decides whether a request ends the flow. Any program and any website can reach the listener, but only the provider
 * knows the state, so nothing without the state ends the flow. `expectedState` is null until the browser opens.
 */
export function judgeLoopbackCallback(
  request: Pick<IncomingMessage, "headers" | "method" | "url">,
  { expectedState, redirectUri }: { expectedState: string | null; redirectUri: string },
): CallbackVerdict {
  const { headers, method, url: target = "" } = request;
  if (!/^\/(?!\/)/.test(target) || target.length > MAX_LOOPBACK_CALLBACK_TARGET_LENGTH) return { status: 414 };
  if (method !== "GET") return { status: 405 };
  const { host, origin, pathname } = new URL(redirectUri);
  const url = URL.parse(target, redirectUri);
  if (headers.host !== host || !url) return { status: 400 };
  const query = url.searchParams;
  const isKnown = [...query.keys()].every((name) => ALLOWED_CALLBACK_PARAMS.includes(name));
  if (url.origin !== origin || url.pathname !== pathname || !isKnown) return { status: 404 };
  if (expectedState === null) return { status: 503 };

  const count = (name: string) => query.getAll(name).length;
  const state = query.get("state");
  const isExpected = count("state") === 1 && isBoundedOpaqueValue(state);
  if (!isExpected || !isSameSecret(state, expectedState) || !isPageVisit(request)) return { status: 400 };

  const error = query.get("error");
  const code = query.get("code");
  if (code === null && count("error") === 1 && count("error_description") <= 1 && count("error_uri") <= 1) {
    if (!isBoundedOpaqueValue(error, MAX_ERROR_LENGTH)) return { status: 400 };
    const reason = error === "access_denied" ? error : "provider_error";
    return { status: 200, outcome: { kind: "denied", reason, state } };
  }
  return query.size === 2 && isBoundedOpaqueValue(code)
    ? { status: 200, outcome: { kind: "code", code, state } }
    : { status: 400, outcome: "malformed" };
}
