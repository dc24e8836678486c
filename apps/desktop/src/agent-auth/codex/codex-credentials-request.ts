import type { ManagedCodexPlace } from "../../managed-codex/managed-codex-paths.ts";
import type { SignInRun } from "../create-sign-in-slot.ts";
import type { DesktopAgentAuthProgressEvent } from "./desktop-agent-auth-progress-event.ts";

/** If this client forwards the port to a machine, stops that and calls `listen`. Otherwise does nothing. */
export type HandOverLocalPort = (port: number, listen: () => Promise<void>) => Promise<unknown>;

export interface CodexCredentialsRequest {
  method: "browser" | "device_code" | "api_key";
  apiKey?: string | null;
  /** Returns the credential without storing it. */
  captureOnly?: boolean;
  handOverLocalPort?: HandOverLocalPort;
  openExternalUrl(url: string): Promise<unknown>;
  place: ManagedCodexPlace;
  /** Stores the credential in the service. */
  storeCodexAuthCache(authJson: string): Promise<{ updatedAt: number }>;
}

export type CodexSignInRun = SignInRun<DesktopAgentAuthProgressEvent>;
