/*
 * Names the capabilities of the terminal control protocol and turns a daemon's first answer into a
 * checked message. The parser builds a new object from the members it knows, so further ones never
 * reach the caller.
 */
import { asRecord } from "../read-value.ts";
import { decodeBase64UrlExact } from "./encoding.ts";

export const TTY_CONTROL_PROTOCOL_VERSION = 1;
/** The capabilities that every client announces. */
export const TTY_CONTROL_REQUIRED_CAPABILITIES = ["tty_session_id_attach_or_create"] as const;
export const TTY_CONTROL_REMOTE_BROWSER_CAPABILITY = "remote_browser";
export const TTY_CONTROL_CAPABILITIES = [
  ...TTY_CONTROL_REQUIRED_CAPABILITIES,
  TTY_CONTROL_REMOTE_BROWSER_CAPABILITY,
] as const;

const CONFIRMATION_BYTES = 32;

/** The frame with which a daemon accepts the connection. */
export interface ControlReadyMessage {
  type: "control_ready";
  protocolVersion: number;
  capabilities: string[];
  authConfirmation?: string;
}

export function parseControlReadyMessage(frame: unknown): ControlReadyMessage | null {
  const message = asRecord(frame);
  // Text such as "1" is refused, but each finite number passes: comparing it with the supported
  // version is up to the caller.
  if (message?.type !== "control_ready" || !Number.isFinite(message.protocolVersion)) {
    return null;
  }
  // Faults in these two don't reject the frame. Unusable capabilities are dropped, and a
  // confirmation that isn't 32 bytes is left out, so a caller that relies on it must check that it
  // is there.
  const { authConfirmation, capabilities } = message;
  return {
    type: "control_ready",
    protocolVersion: message.protocolVersion as number,
    capabilities: Array.isArray(capabilities) ? capabilities.filter(isNamed) : [],
    ...(decodeBase64UrlExact(authConfirmation, CONFIRMATION_BYTES) && { authConfirmation: authConfirmation as string }),
  };
}

function isNamed(capability: unknown): capability is string {
  return typeof capability === "string" && capability.trim() !== "";
}
