/*
 * Keeps the connection state of both agents in memory and returns the function that draws their
 * sheet. Each step sends a request to the desktop client and records its outcome through one
 * function, which also reports the change to the caller.
 */
import { client } from "../client.ts";
import { describeFailure } from "../format.ts";
import type { Actions, PageState } from "../state.ts";
import type { Agent, AgentActions, AgentState } from "./agent-actions.ts";
import { agentsView } from "./agents-view.ts";

/**
 * Compared with the described failure, so that a cancelled attempt ends without an error message.
 */
const CANCELED = "Desktop agent authentication canceled.";

/** Connects the coding agents to the account and disconnects them, through the desktop client. */
export function createAgents(onChange: () => void) {
  const idle = (): AgentState => ({ connecting: null, progress: null, failure: null });
  const states: Record<Agent, AgentState> = { codex: idle(), claude: idle() };
  const { desktopOnboarding } = client;
  desktopOnboarding?.subscribeAgentAuthEvent((progress) => change("codex", { progress }));

  const steps: AgentActions = {
    async connect(agent, connecting, secret) {
      const { method, secret: name } = connecting;
      change(agent, { ...idle(), connecting });
      // The method names the property for the secret: with apiKey, the request carries { agent,
      // method, apiKey: secret }.
      await run(agent, () => desktopOnboarding?.refreshAgentAuth({ agent, method, ...(name && { [name]: secret }) }));
      // Reached after a failure too, as run catches it. The patch leaves out the failure, which
      // therefore stays visible.
      change(agent, { connecting: null, progress: null });
    },
    cancel: (agent) => run(agent, () => desktopOnboarding?.cancelAgentAuth({ agent })),
    disconnect(agent) {
      change(agent, { failure: null });
      return run(agent, () => desktopOnboarding?.disconnectAgentAuth({ agent }));
    },
  };
  return (page: PageState, actions: Actions) => agentsView(page, actions, states, steps);

  async function run(agent: Agent, request: () => Promise<unknown> | undefined): Promise<void> {
    try {
      await request();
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
