import type { Thread } from "../../model/model.ts";
import type { AgentAuthRefreshQuery, DesktopAgentAuthProgressEvent } from "../client.ts";

export type Agent = Thread["agent"];

/** One way to connect an agent. */
export interface Method extends Required<Pick<AgentAuthRefreshQuery, "method">> {
  /** The text of the method's button or field. */
  label: string;
  /** The client's name for the key or token that the person enters, if the method needs one. */
  secret?: "anthropicApiKey" | "apiKey" | "claudeCodeOauthToken";
}

export interface AgentState {
  /** How the person is connecting the agent right now. */
  connecting: Method | null;
  progress: DesktopAgentAuthProgressEvent | null;
  failure: string | null;
}

export interface AgentActions {
  connect(agent: Agent, method: Method, secret?: string): Promise<void>;
  cancel(agent: Agent): Promise<void>;
  disconnect(agent: Agent): Promise<void>;
}
