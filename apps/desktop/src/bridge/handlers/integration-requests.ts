/*
 * Builds the checks for the three requests of a loopback sign-in: preparing the listener,
 * authorizing, and cancelling. They return just the fields they have checked and keep no state
 * besides the provider's name.
 */
import type { LoopbackOauthAuthorizeRequest } from "../../integrations/loopback-oauth/create-desktop-loopback-oauth.ts";
import { record, text } from "../checks.ts";

/** Checks the requests of a sign-in at a provider, whose name appears in the error messages. */
export function createLoopbackOauthRequests(provider: "AWS" | "Google Cloud") {
  // With "AWS" and the label "region", this gives "Invalid desktop AWS region."
  const invalid = (label: string) => `Invalid desktop ${provider} ${label}.`;
  // Shared by `authorize` and `cancel`, so that an id accepted when a sign-in starts is also
  // accepted when it's cancelled.
  const flowId = (value: unknown) => text(value, invalid("flow id"), 128);
  return {
    prepare(value: unknown): { region: string } {
      const { region } = record(value, invalid("listener request"));
      return { region: text(region, invalid("region"), 64) };
    },
    authorize(value: unknown): LoopbackOauthAuthorizeRequest {
      const request = record(value, invalid("authorization request"));
      return {
        attemptId: text(request.attemptId, invalid("attempt id"), 128),
        authorizationUrl: text(request.authorizationUrl, invalid("authorization URL"), 8_192),
        flowId: flowId(request.flowId),
      };
    },
    cancel(value: unknown): { flowId: string } {
      return { flowId: flowId(record(value, invalid("cancellation request")).flowId) };
    },
  };
}
