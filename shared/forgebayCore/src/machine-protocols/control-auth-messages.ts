import { timingSafeEqual } from "node:crypto";
import { asRecord, readText } from "../read-value.ts";
import type { ManagedDaemonIdentity } from "./control-grant.ts";
import { MANAGED_DAEMON_CONTROL_AUTH_MAX_IDENTITY_LENGTH, type ManagedDaemonAudience } from "./daemon-address.ts";
import { decodeBase64UrlExact, isBoundedText } from "./encoding.ts";

export const MANAGED_DAEMON_CONTROL_AUTH_VERSION = 1;
/** Announces that the client also takes version-2 challenges, whose grants are signatures. */
export const MANAGED_DAEMON_CONTROL_AUTH_SIGNED_CAPABILITY = "control_auth_ed25519_v2";
export const MANAGED_DAEMON_CONTROL_AUTH_CHALLENGE_BYTES = 32;
/** Size of a version-1 grant and of every confirmation. */
export const MANAGED_DAEMON_CONTROL_AUTH_MAC_BYTES = 32;
/** Size of a version-2 grant. */
export const MANAGED_DAEMON_CONTROL_AUTH_SIGNATURE_BYTES = 64;
const MAX_CAPABILITY_COUNT = 64;
const MAX_CAPABILITY_LENGTH = 128;

export interface ManagedDaemonControlAuthInitMessage {
  type: "control_auth_init";
  version: 1;
  capabilities: string[];
}

export interface ManagedDaemonControlAuthChallengeMessage extends ManagedDaemonIdentity {
  type: "control_auth_challenge";
  version: 1 | 2;
  audience: ManagedDaemonAudience;
  provider: "e2b";
  challenge: string;
}

export interface ManagedDaemonControlAuthGrantMessage {
  type: "control_auth_grant";
  version: 1 | 2;
  grant: string;
}

/**
 * Announce new features as capabilities: older daemons accept unknown ones, but refuse a message with further members.
 */
export function buildManagedDaemonControlAuthInitMessage(
  capabilities: readonly string[],
): ManagedDaemonControlAuthInitMessage {
  if (
    capabilities.length > MAX_CAPABILITY_COUNT ||
    !capabilities.every((capability) => isBoundedText(capability, MAX_CAPABILITY_LENGTH))
  ) {
    throw new Error("Managed daemon control capabilities are invalid.");
  }
  return {
    type: "control_auth_init",
    version: MANAGED_DAEMON_CONTROL_AUTH_VERSION,
    capabilities: [...capabilities],
  };
}

const challengeMembers: Record<keyof ManagedDaemonControlAuthChallengeMessage, (value: unknown) => boolean> = {
  type: (value) => value === "control_auth_challenge",
  version: (value) => value === 1 || value === 2,
  audience: (value) => value === "session" || value === "exec",
  instanceId: isIdentity,
  provider: (value) => value === "e2b",
  providerInstanceId: isIdentity,
  challenge: (value) => decodeBase64UrlExact(value, MANAGED_DAEMON_CONTROL_AUTH_CHALLENGE_BYTES) !== null,
};

/** Returns the challenge if the frame has exactly the expected members and each is valid, else null. */
export function parseManagedDaemonControlAuthChallengeMessage(
  frame: unknown,
): ManagedDaemonControlAuthChallengeMessage | null {
  const message = asRecord(frame);
  const rules = Object.entries(challengeMembers);
  return message &&
    Object.keys(message).length === rules.length &&
    rules.every(([member, isValid]) => isValid(message[member]))
    ? (message as unknown as ManagedDaemonControlAuthChallengeMessage)
    : null;
}

/** Compares in constant time. Anything but a base64url text of this length is unequal. */
export function constantTimeEqualBase64Url(
  left: unknown,
  right: unknown,
  byteCount: number = MANAGED_DAEMON_CONTROL_AUTH_MAC_BYTES,
): boolean {
  const leftBytes = decodeBase64UrlExact(left, byteCount);
  const rightBytes = decodeBase64UrlExact(right, byteCount);
  return leftBytes !== null && rightBytes !== null && timingSafeEqual(leftBytes, rightBytes);
}

/** The code of a daemon's error frame, which stands at the top or inside `error`. */
export function readManagedDaemonControlAuthErrorCode(frame: unknown): string | null {
  const message = asRecord(frame);
  return readText(message?.code) || readText(asRecord(message?.error)?.code) || null;
}

/** Whether the daemon refused the connection because it is too old for grants. Recovering the machine updates it. */
export function isManagedDaemonGrantAuthUnavailable(refusal: {
  errorCode: string | null | undefined;
  message: string | null | undefined;
  /** No challenge has arrived on the connection yet. */
  awaitingChallenge: boolean;
}): boolean {
  if (!refusal.awaitingChallenge) {
    return false;
  }
  switch (refusal.errorCode) {
    case "grant_auth_unavailable":
    case "auth_required":
      return true;
    case "forbidden":
      return refusal.message?.trim().toLowerCase() === "control auth is required.";
    default:
      return false;
  }
}

function isIdentity(value: unknown): boolean {
  return isBoundedText(value, MANAGED_DAEMON_CONTROL_AUTH_MAX_IDENTITY_LENGTH);
}
