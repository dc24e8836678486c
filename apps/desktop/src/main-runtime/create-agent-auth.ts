import { createClaudeCredentials } from "../agent-auth/claude/create-claude-credentials.ts";
import type { HandOverLocalPort } from "../agent-auth/codex/codex-credentials-request.ts";
import {
  createCodexCredentials,
  type GlobalCodexCredentialsRequest,
} from "../agent-auth/codex/create-codex-credentials.ts";
import type { agentAuth } from "../bridge/components/agent-auth.ts";
import type { Agent } from "../bridge/contract/onboarding.ts";
import type { Platform } from "../platform/platform.ts";
import type { ExternalOpener } from "../security/external-opener.ts";
import type { Accounts } from "./create-accounts.ts";
import type { RuntimePart } from "./runtime-parts.ts";

export interface AgentAuthDeps {
  accounts: Pick<Accounts, "homeDir" | "resolveDesktopAccountScope" | "controlPlaneClient">;
  externalOpener: Pick<ExternalOpener, "openValidatedExternalUrlOrThrow">;
  handOverLocalPort?: HandOverLocalPort;
  platform: { app: Pick<Platform["app"], "isPackaged"> };
}

/** Handles the coding agents' sign-ins for the user's account, each in the way that the page asks for. */
export function createAgentAuth({
  accounts: { homeDir, resolveDesktopAccountScope, controlPlaneClient },
  externalOpener: { openValidatedExternalUrlOrThrow },
  handOverLocalPort,
  platform: { app },
}: AgentAuthDeps) {
  const claude = createClaudeCredentials();
  const codex = createCodexCredentials();
  const component: typeof agentAuth = {
    async refreshDesktopAgentAuth(request) {
      if (request.agent === "codex") return refreshCodex(request);
      if (request.method === "browser") return refreshClaude(request);
      return request.method === "api_key"
        ? claude.storeGlobalClaudeCredentialsFromApiKey(
            request.anthropicApiKey,
            controlPlaneClient.storeClaudeAnthropicApiKey,
          )
        : claude.storeGlobalClaudeCredentialsFromToken(
            request.claudeCodeOauthToken,
            controlPlaneClient.storeClaudeCodeOauthToken,
          );
    },

    async acquireDesktopAgentAuth(request) {
      const { agent } = request;
      if (agent === "claude")
        return { agent, ...(await refreshClaude(request, request.claudeLogin ? "login" : "token")) };
      const { authJson, method } = await refreshCodex({ ...request, captureOnly: true });
      return { agent, authJson, method };
    },

    async cancelDesktopAgentAuth({ agent }) {
      const canceled = await cancel(agent);
      console.info("[desktop-agent-auth]", { agent, operation: "cancel", status: canceled ? "ok" : "not_active" });
      return { canceled };
    },

    async disconnectDesktopAgentAuth({ agent }) {
      const { clearClaudeCodeOauthToken, clearCodexAuthCache } = controlPlaneClient;
      if (agent === "codex")
        return codex.clearGlobalCodexCredentials({ clearCodexAuthCache, place: await findPlace() });
      await clearClaudeCodeOauthToken();
      return { ok: true };
    },

    async getDesktopOnboardingAgentStatus() {
      const [{ codingAgents, updatedAt }, codexStatus, claudeStatus, hosting] = await Promise.all([
        controlPlaneClient.fetchViewerCodingAgentPreference(),
        controlPlaneClient.fetchCodexAuthCacheStatus(),
        controlPlaneClient.fetchClaudeTokenStatus(),
        controlPlaneClient.fetchHostingAccessStatus(),
      ]);
      return { codingAgents, codingAgentsUpdatedAt: updatedAt, codex: codexStatus, claude: claudeStatus, hosting };
    },
  };
  return {
    part: {
      bridge: { agentAuth: component },
      atQuit: { "desktopAgentAuth.cancelAll": cancelAll },
      onAccountChange: cancelAll,
    } satisfies RuntimePart,
  };

  async function refreshCodex(
    request: Pick<GlobalCodexCredentialsRequest, "apiKey" | "askedBy" | "captureOnly" | "method" | "onProgress">,
  ) {
    const { storeCodexAuthCache } = await forThisAccount();
    return codex.refreshGlobalCodexCredentials({
      ...request,
      findPlace,
      handOverLocalPort,
      openExternalUrl: (url) => openValidatedExternalUrlOrThrow(url, "desktop-codex-auth"),
      storeCodexAuthCache,
    });
  }

  async function refreshClaude({ askedBy }: { askedBy: number }, capture?: "login" | "token") {
    const { account, storeClaudeCodeOauthToken } = await forThisAccount();
    return claude.refreshGlobalClaudeCredentials({
      account,
      askedBy,
      capture,
      openExternalUrl: (url) => openValidatedExternalUrlOrThrow(url, "desktop-claude-auth"),
      storeClaudeCodeOauthToken,
    });
  }

  function cancel(agent: Agent): Promise<boolean> {
    return agent === "claude"
      ? claude.cancelGlobalClaudeCredentialsRefresh()
      : codex.cancelGlobalCodexCredentialsRefresh();
  }

  function cancelAll(): Promise<unknown> {
    return Promise.all([cancel("claude"), cancel("codex")]);
  }

  async function findPlace() {
    return { accountScope: await resolveDesktopAccountScope(), homeDir, isPackaged: app.isPackaged };
  }

  /**
   * Gives functions that store credentials only for the account that is signed in now. The service client alone would
   * store them for whoever is signed in when the agent's sign-in ends.
   */
  async function forThisAccount() {
    const account = await controlPlaneClient.readStoredViewerUserId();
    return {
      account,
      storeClaudeCodeOauthToken: keepToAccount(controlPlaneClient.storeClaudeCodeOauthToken),
      storeCodexAuthCache: keepToAccount(controlPlaneClient.storeCodexAuthCache),
    };

    function keepToAccount<Input extends unknown[], Result>(store: (...input: Input) => Promise<Result>) {
      return async (...input: Input): Promise<Result> => {
        if ((await controlPlaneClient.readStoredViewerUserId()) === account) return store(...input);
        throw new Error("You have switched to another Orvane account. Connect again to retry.");
      };
    }
  }
}
