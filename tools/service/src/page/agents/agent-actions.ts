import type { Thread } from "../../model/model.ts";
import type { AgentAuthRefreshQuery, DesktopAgentAuthProgressEvent } from "../client.ts";

export type Agent = Thread["agent"];

/** One way to connect an agent. */
export interface Method extends Required<Pick<AgentAuthRefreshQuery, "method">> {
  /** What the person does. */
  label: string;
  /** For one that needs a text: under which name the client takes it. */
  secret?: "anthropicApiKey" | "apiKey" | "claudeCodeOauthToken";
}

export interface AgentState {
  /** How the person is connecting it right now. */
  connecting: Method | null;
  progress: DesktopAgentAuthProgressEvent | null;
  failure: string | null;
}

export interface AgentActions {
  connect(agent: Agent, method: Method, secret?: string): Promise<void>;
  cancel(agent: Agent): Promise<void>;
  disconnect(agent: Agent): Promise<void>;
}
