import type { Thread } from "../../model/model.ts";
import { clientMethod } from "../client-objects.ts";
import { describeFailure } from "../format.ts";
import type { Actions, PageState } from "../state.ts";
import { agentsView } from "./agents-view.ts";

type Agent = Thread["agent"];

/** One way to connect an agent. */
export interface Method {
  method: string;
  /** What the person does. */
  label: string;
  /** For one that needs a text: under which name the client takes it. */
  secret?: string;
}

/** What the person needs while they finish a sign-in elsewhere. */
export type Progress =
  | { type: "codex_browser_login_url"; loginUrl: string }
  | { type: "codex_device_code"; verificationUrl: string; userCode: string };

export interface AgentState {
  /** How the person is connecting it right now. */
  connecting: Method | null;
  progress: Progress | null;
  failure: string | null;
}

export interface AgentActions {
  connect(agent: Agent, method: Method, secret?: string): Promise<void>;
  cancel(agent: Agent): Promise<void>;
  disconnect(agent: Agent): Promise<void>;
}

const CANCELED = "Desktop agent authentication canceled.";

/** Connects the coding agents to the account and disconnects them, as the desktop client offers it. */
export function createAgents(onChange: () => void) {
  const idle = (): AgentState => ({ connecting: null, progress: null, failure: null });
  const states: Record<Agent, AgentState> = { codex: idle(), claude: idle() };
  clientMethod("desktopOnboarding.subscribeAgentAuthEvent")?.((progress: Progress) => change("codex", { progress }));

  const steps: AgentActions = {
    async connect(agent, connecting, secret) {
      const { method, secret: name } = connecting;
      change(agent, { ...idle(), connecting });
      await run(agent, "refreshAgentAuth", { method, ...(name && { [name]: secret }) });
      change(agent, { connecting: null, progress: null });
    },
    cancel: (agent) => run(agent, "cancelAgentAuth"),
    disconnect(agent) {
      change(agent, { failure: null });
      return run(agent, "disconnectAgentAuth");
    },
  };
  return (page: PageState, actions: Actions) => agentsView(page, actions, states, steps);

  async function run(agent: Agent, operation: string, request: object = {}): Promise<void> {
    try {
      await clientMethod(`desktopOnboarding.${operation}`)?.({ agent, ...request });
    } catch (error) {
      const failure = describeFailure(error);
      if (failure !== CANCELED) change(agent, { failure });
    }
  }

  function change(agent: Agent, patch: Partial<AgentState>): void {
    Object.assign(states[agent], patch);
    onChange();
  }
}
