/*
 * Keeps the client's side of the exchange that has to finish before a daemon connection is used.
 * The caller sends `initMessage`, gives the daemon's challenge to `issueGrantForChallenge`, sends
 * the frame it returns, and hands the confirmation from the ready frame to `confirmReady`. The
 * shared `stage` enforces this order and keeps the expected confirmation between the last two
 * steps. Both methods report failures as errors with a code, and a failed grant request can't be
 * repeated on the same handshake.
 */
import { CodedError } from "../coded-error.ts";
import { asRecord } from "../read-value.ts";
import {
  buildManagedDaemonControlAuthInitMessage,
  constantTimeEqualBase64Url,
  MANAGED_DAEMON_CONTROL_AUTH_MAC_BYTES,
  MANAGED_DAEMON_CONTROL_AUTH_SIGNATURE_BYTES,
  MANAGED_DAEMON_CONTROL_AUTH_SIGNED_CAPABILITY,
  type ManagedDaemonControlAuthChallengeMessage,
  type ManagedDaemonControlAuthGrantMessage,
  type ManagedDaemonControlAuthInitMessage,
  parseManagedDaemonControlAuthChallengeMessage,
} from "./control-auth-messages.ts";
import type {
  ManagedDaemonControlGrant,
  ManagedDaemonControlGrantRequest,
  ManagedDaemonIdentity,
} from "./control-grant.ts";
import type { ManagedDaemonAudience } from "./daemon-address.ts";
import { decodeBase64UrlExact } from "./encoding.ts";

/**
 * "invalid_state" means a call out of turn. "grant_rejected" covers both a request that failed and
 * an answer that doesn't fit the request.
 */
export type ManagedDaemonControlAuthErrorCode =
  "invalid_state" | "invalid_challenge" | "identity_mismatch" | "grant_rejected" | "invalid_confirmation";

export class ManagedDaemonControlAuthClientError extends CodedError<ManagedDaemonControlAuthErrorCode> {
  override readonly name = "ManagedDaemonControlAuthClientError";
  /** The error of the request for a grant; undefined if something else failed. */
  readonly originalError: unknown;

  constructor(code: ManagedDaemonControlAuthErrorCode, message: string, originalError?: unknown) {
    super(message, code);
    this.originalError = originalError;
  }
}

export interface ManagedDaemonControlAuthHandshake {
  /** The first frame to send. */
  readonly initMessage: ManagedDaemonControlAuthInitMessage;
  /** Requests a grant for the daemon's challenge, and returns the frame to send. */
  issueGrantForChallenge(frame: unknown): Promise<ManagedDaemonControlAuthGrantMessage>;
  /** Takes the ready frame's `authConfirmation`; the connection may be used once this returns. */
  confirmReady(authConfirmation: unknown): void;
}

/**
 * Stages only move forward. The expected confirmation exists in one of them alone, so the compiler
 * refuses to read it before a valid grant has come.
 */
type Stage =
  | { kind: "awaiting_challenge" | "grant_pending" | "confirmed" }
  | { kind: "awaiting_confirmation"; expectedConfirmation: string };

/**
 * The client's side of the proof that begins a daemon connection. The client holds no key: the backend authorises this
 * very connection and says which confirmation the genuine daemon will send. One handshake serves one connection.
 */
export function createManagedDaemonControlAuthHandshake(connection: {
  audience: ManagedDaemonAudience;
  capabilities: readonly string[];
  issueGrant(request: ManagedDaemonControlGrantRequest): Promise<ManagedDaemonControlGrant>;
  /**
   * The grant answer has to repeat this id, which ties it to this request.
   */
  requestId: string;
  /**
   * The region goes into the grant request but isn't compared with the challenge, which doesn't
   * carry it.
   */
  target: ManagedDaemonIdentity;
}): ManagedDaemonControlAuthHandshake {
  const { audience, capabilities, issueGrant, requestId, target } = connection;
  let stage: Stage = { kind: "awaiting_challenge" };

  return {
    initMessage: buildManagedDaemonControlAuthInitMessage([
      ...new Set([...capabilities, MANAGED_DAEMON_CONTROL_AUTH_SIGNED_CAPABILITY]),
    ]),

    async issueGrantForChallenge(frame) {
      if (stage.kind !== "awaiting_challenge") {
        throw failure("invalid_state", "Managed daemon sent an authorization challenge in an invalid state.");
      }
      // A challenge refused here or by the comparison below leaves the stage as it was, since no
      // grant has been requested yet.
      const challenge = parseManagedDaemonControlAuthChallengeMessage(frame);
      if (!challenge) {
        throw failure("invalid_challenge", "Managed daemon sent an invalid authorization challenge.");
      }
      // What the daemon says about itself has to fit the selected target before the backend is
      // asked, so no grant is requested for another machine or listener.
      if (
        challenge.audience !== audience ||
        challenge.instanceId !== target.instanceId ||
        challenge.provider !== target.provider ||
        challenge.providerInstanceId !== target.providerInstanceId
      ) {
        throw failure("identity_mismatch", "Managed daemon identity does not match the selected runtime.");
      }
      // Set before the await, so that a second challenge arriving meanwhile is refused instead of
      // requesting another grant.
      stage = { kind: "grant_pending" };
      const { grant, expectedConfirmation } = await requestGrant(challenge);
      stage = { kind: "awaiting_confirmation", expectedConfirmation };
      return { type: "control_auth_grant", version: challenge.version, grant };
    },

    confirmReady(authConfirmation) {
      if (stage.kind !== "awaiting_confirmation") {
        throw failure("invalid_state", "Managed daemon became ready before authorization completed.");
      }
      // The comparison takes constant time, so its duration doesn't tell how much of a wrong value
      // matched.
      if (!constantTimeEqualBase64Url(authConfirmation, stage.expectedConfirmation)) {
        throw failure("invalid_confirmation", "Managed daemon authorization confirmation is invalid.");
      }
      // From here on both methods refuse further calls.
      stage = { kind: "confirmed" };
    },
  };

  async function requestGrant({ challenge, version }: ManagedDaemonControlAuthChallengeMessage) {
    let answer: unknown;
    try {
      // For version 1 the member is left out rather than sent as 1: spreading false adds nothing.
      answer = await issueGrant({
        ...target,
        audience,
        challenge,
        requestId,
        ...(version === 2 && { protocolVersion: version }),
      });
    } catch (error) {
      // An Error passes on its own message, while another thrown value, such as a string, gets the
      // general text. Either way the thrown value is kept as `originalError`.
      const message = error instanceof Error ? error.message : "Managed daemon authorization was rejected.";
      throw failure("grant_rejected", message, error);
    }
    const grant = asRecord(answer);
    // The answer is held as unknown despite its declared type, so that nothing in it is used
    // before this check.
    if (!grant || !isGrantFor(grant, version)) {
      throw failure("grant_rejected", "Managed daemon authorization response is invalid.");
    }
    return grant;
  }

  // Checks the answer against this request. A version-2 grant has the length of a signature, 64
  // bytes, and a version-1 grant that of a MAC, 32 bytes; the confirmation is a MAC in both.
  function isGrantFor(grant: object, version: 1 | 2): grant is ManagedDaemonControlGrant {
    const answer = grant as Partial<Record<keyof ManagedDaemonControlGrant, unknown>>;
    const grantBytes =
      version === 2 ? MANAGED_DAEMON_CONTROL_AUTH_SIGNATURE_BYTES : MANAGED_DAEMON_CONTROL_AUTH_MAC_BYTES;
    return (
      answer.protocolVersion === version &&
      answer.requestId === requestId &&
      decodeBase64UrlExact(answer.grant, grantBytes) !== null &&
      decodeBase64UrlExact(answer.expectedConfirmation, MANAGED_DAEMON_CONTROL_AUTH_MAC_BYTES) !== null
    );
  }
}

/**
 * Returns the error instead of throwing it, so that the `throw` stands at the call and the
 * compiler narrows `stage` and `challenge` after it.
 */
function failure(code: ManagedDaemonControlAuthErrorCode, message: string, originalError?: unknown) {
  return new ManagedDaemonControlAuthClientError(code, message, originalError);
}
