import type { ManagedCodexPlace } from "../../managed-codex/managed-codex-paths.ts";
import type { SignInRun } from "../create-sign-in-slot.ts";
import type { DesktopAgentAuthProgressEvent } from "./desktop-agent-auth-progress-event.ts";

/** Has this client's own forward of a local port make room for `listen`. */
export type HandOverLocalPort = (port: number, listen: () => Promise<void>) => Promise<unknown>;

export interface CodexCredentialsRequest {
  method: "browser" | "device_code" | "api_key";
  apiKey?: string | null;
  /** Hands the credential back and keeps nothing of it. */
  captureOnly?: boolean;
  handOverLocalPort?: HandOverLocalPort;
  openExternalUrl(url: string): Promise<unknown>;
  place: ManagedCodexPlace;
  /** Gives the credential to the service. */
  storeCodexAuthCache(authJson: string): Promise<{ updatedAt: number }>;
}

export type CodexSignInRun = SignInRun<DesktopAgentAuthProgressEvent>;
