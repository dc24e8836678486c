import { randomUUID } from "node:crypto";
import { addForgebayClientVersionHeader } from "@orvane/forgebay-core/client-version";
import { CodedError } from "@orvane/forgebay-core/coded-error";
import { readText } from "@orvane/forgebay-core/read-value";
import { parseUpgradeRequiredResponseBody } from "@orvane/forgebay-core/upgrade-required";
import { askControlPlane } from "../sign-in/ask-control-plane.ts";
import { resolveControlPlaneUrl } from "../sign-in/control-plane-url.ts";
import { parseInvalidRefreshTokenResponseBody } from "../sign-in/invalid-refresh-token.ts";
import { parsePrivateJson } from "../sign-in/parse-private-json.ts";
import { LOG_TAG } from "./log-tag.ts";

export interface RenewedSession {
  token: string;
  /** The new refresh token, if the control plane has rotated it. */
  refreshToken?: string;
}

export interface ControlPlaneRequests {
  /** Fails with an `InvalidRefreshTokenError` when the session is over; any other failure may be temporary. */
  refreshSession(refreshToken: string): Promise<RenewedSession>;
  /** Fails with a `CodedError` such as "http_401". */
  requestControlPlaneJson(request: { method: string; path: string; token: string; body?: object }): Promise<unknown>;
}

/** Requests to the service's HTTP API. The base URL is resolved again for each request. */
export function createControlPlaneRequests({ resolveBaseUrl }: { resolveBaseUrl(): string }): ControlPlaneRequests {
  return { refreshSession, requestControlPlaneJson };

  async function refreshSession(refreshToken: string): Promise<RenewedSession> {
    const url = resolveControlPlaneUrl("/auth/refresh", resolveBaseUrl());
    const { isOk, status, text } = await askControlPlane(url, {
      method: "POST",
      headers: buildHeaders({ "content-type": "application/json" }),
      body: { refresh_token: refreshToken },
      secrets: [refreshToken],
    });
    if (!isOk) {
      const context = { source: "control_plane", statusCode: status };
      throw (
        parseUpgradeRequiredResponseBody(text, context) ??
        parseInvalidRefreshTokenResponseBody(text, context) ??
        new Error(`Control plane refresh failed: ${status} ${text}`)
      );
    }
    const answer = parsePrivateJson(text, "The control plane's answer");
    const token = readTokenMember(answer, "token");
    const rotated = readTokenMember(answer, "refresh_token");
    if (!token) throw new Error("Control plane refresh failed.");
    return rotated ? { token, refreshToken: rotated } : { token };
  }

  async function requestControlPlaneJson(request: { method: string; path: string; token: string; body?: object }) {
    const { body, method, path, token } = request;
    const url = resolveControlPlaneUrl(path, resolveBaseUrl());
    const headers = buildHeaders({
      authorization: `Bearer ${token}`,
      ...(body && { "content-type": "application/json" }),
    });
    const fields = { method, path: url.pathname, requestId: headers["x-request-id"] };
    console.info(LOG_TAG, "control-plane-http-request", fields);
    const { isOk, status, text } = await askControlPlane(url, { method, headers, body, secrets: [token] });
    console.info(LOG_TAG, "control-plane-http-response", { ...fields, status });
    if (!isOk) {
      throw (
        parseUpgradeRequiredResponseBody(text, { source: "control_plane", statusCode: status }) ??
        new CodedError(`Control plane request failed: ${status} ${text}`, `http_${status}`)
      );
    }
    return text ? parsePrivateJson(text, "The control plane's answer") : {};
  }
}

/** Reads a token from an answer. Empty if that member isn't a string. */
export function readTokenMember(answer: unknown, member: string): string {
  return readText((answer as Record<string, unknown> | null)?.[member]);
}

function buildHeaders(headers: Record<string, string>): Record<string, string> {
  const complete = { "x-request-id": randomUUID(), ...headers };
  addForgebayClientVersionHeader(complete);
  return complete;
}
