import type { ManagedDaemonAudience } from "./daemon-address.ts";

/** Which machine a connection is meant for. Further fields from the backend are passed on, too. */
export interface ManagedDaemonIdentity {
  /** The service's id of the machine. */
  instanceId: string;
  provider: string;
  /** The compute provider's id of the machine. */
  providerInstanceId: string;
}

/** "viewer" for the user's own machines, "team_template_checkout" for one checked out from a team template. */
export type ManagedDaemonControlGrantScope = "viewer" | "team_template_checkout";

export interface ManagedDaemonControlTarget extends ManagedDaemonIdentity {
  grantScope: ManagedDaemonControlGrantScope;
}

/** Asks the backend to authorise one connection, the one with this challenge. */
export interface ManagedDaemonControlGrantRequest extends ManagedDaemonIdentity {
  audience: ManagedDaemonAudience;
  challenge: string;
  requestId: string;
  protocolVersion?: 2;
}

export interface ManagedDaemonControlGrant {
  protocolVersion: 1 | 2;
  requestId: string;
  grant: string;
  /** What a genuine daemon answers to the grant. */
  expectedConfirmation: string;
}
