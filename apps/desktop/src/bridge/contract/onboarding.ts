/*
 * Types what pages and the client exchange during onboarding: the chosen coding agents, the
 * wizard's state, the project selection and the agents' sign-ins. The query types describe loosely
 * what a page may send, while the matching request unions pair each agent with the methods and
 * secrets that it allows. The constant lists of agents and methods are both runtime values and the
 * source of the types, so a check and its type stay in step. Refreshing and acquiring a sign-in
 * answer with an `Outcome`, and progress arrives separately as an event.
 */
import type { DesktopProjectPick } from "@orvane/init-prep/selection/create-desktop-project-selection-service";
import type { InProgressLocalSetup } from "@orvane/init-prep/selection/in-progress-setups";
import type { DesktopProjectAliasValidation } from "@orvane/init-prep/selection/validate-project-alias";
import type { DesktopProjectValidationResult } from "@orvane/init-prep/selection/validate-project-directory";
import type { ClaudeCapturedCredentials } from "../../agent-auth/claude/create-claude-credentials.ts";
import type { DesktopAgentAuthProgressEvent } from "../../agent-auth/codex/desktop-agent-auth-progress-event.ts";
import type { DesktopOnboardingState } from "../../settings/onboarding-state.ts";
import { event, request } from "./channel.ts";
import { asSent } from "./event-readers.ts";

/** Channels that `desktopOnboarding` offers to the page directly. */
export const onboardingChannels = {
  getAgentStatus: request<() => DesktopOnboardingAgentStatus>("desktop-onboarding:get-agent-status"),
  setCodingAgentPreference: request<(preference: DesktopCodingAgentPreference) => { updatedAt: number }>(
    "desktop-onboarding:set-coding-agent-preference",
    1,
  ),
  disconnectAgentAuth: request<(request: { agent: Agent }) => { ok: true }>(
    "desktop-onboarding:disconnect-agent-auth",
    1,
  ),
  getWizardState: request<() => DesktopOnboardingState | null>("desktop-onboarding:get-wizard-state"),
  setWizardState: request<(state: Partial<DesktopOnboardingState>) => DesktopOnboardingState>(
    "desktop-onboarding:set-wizard-state",
    1,
  ),
  clearWizardState: request<() => DesktopOnboardingState | null>("desktop-onboarding:clear-wizard-state"),
  pickProjectDirectory: request<() => DesktopProjectPick>("desktop-onboarding:pick-project-directory"),
  listInProgressSetups: request<() => InProgressLocalSetup[]>("desktop-onboarding:list-in-progress-setups"),
  validateProjectDirectory: request<
    (request: string | Partial<DesktopProjectDirectoryValidationRequest>) => DesktopProjectValidationResult
  >("desktop-onboarding:validate-project-directory", 1),
  validateProjectAlias: request<(request: string | { alias: string }) => DesktopProjectAliasValidation>(
    "desktop-onboarding:validate-project-alias",
    1,
  ),

  subscribeNewProjectRequested: event(
    "desktop-onboarding:request-new-project",
    asSent<{ source: "application_menu" }>(),
  ),
};

/** Sign-ins of the coding agents. Failures come as values, which the page's methods turn into errors. */
export const agentAuthChannels = {
  refresh: request<(request: AgentAuthRefreshQuery) => Outcome<unknown>>("desktop-onboarding:refresh-agent-auth", 1),
  acquire: request<(request: AgentAuthAcquisitionQuery) => Outcome<DesktopOnboardingAgentAuthAcquisitionResult>>(
    "desktop-onboarding:acquire-agent-auth",
    1,
  ),
  cancel: request<(request: { agent: Agent }) => { canceled: boolean }>("desktop-onboarding:cancel-agent-auth", 1),
  progress: event("desktop-onboarding:agent-auth-event", asSent<DesktopAgentAuthProgressEvent>()),
};

/**
 * Unlike `FlowOutcome`, a failure carries a text instead of a code, so callers can show it but
 * have no typed cases to branch on.
 */
export type Outcome<Value> = { ok: true; value: Value } | { ok: false; error: string };

/**
 * The bridge's agent check uses this same list, so a new entry passes it at once. Code that
 * handles "codex" and takes the rest for Claude then needs a branch for the new agent.
 */
export const AGENTS = ["claude", "codex"] as const;
export type Agent = (typeof AGENTS)[number];

/**
 * The two lists share "browser" and "api_key"; a device code exists only for Codex and a manual
 * token only for Claude.
 */
export const CODEX_AUTH_METHODS = ["browser", "device_code", "api_key"] as const;
export const CLAUDE_AUTH_METHODS = ["browser", "api_key", "manual_token"] as const;
/**
 * Joins the methods of both agents, so it can't rule out a pair such as "claude" with
 * "device_code". The request normalizer does that at run time.
 */
export type AgentAuthMethod = (typeof CODEX_AUTH_METHODS)[number] | (typeof CLAUDE_AUTH_METHODS)[number];

/** What a page may send. Without a method, the sign-in uses the browser. */
export interface AgentAuthRefreshQuery {
  agent: Agent;
  method?: AgentAuthMethod;
  /**
   * At most one of the three secrets is used: `apiKey` for Codex with "api_key", `anthropicApiKey`
   * for Claude with "api_key", and `claudeCodeOauthToken` for Claude with "manual_token".
   */
  apiKey?: string;
  anthropicApiKey?: string;
  claudeCodeOauthToken?: string;
}

/**
 * The checked form of a refresh query, with the method filled in. Null marks a secret that the
 * method doesn't use: a Codex browser sign-in is `{ agent: "codex", method: "browser", apiKey:
 * null }`.
 */
export type DesktopOnboardingAgentAuthRefreshRequest =
  | { agent: "codex"; method: (typeof CODEX_AUTH_METHODS)[number]; apiKey: string | null }
  | {
      agent: "claude";
      method: (typeof CLAUDE_AUTH_METHODS)[number];
      anthropicApiKey: string | null;
      claudeCodeOauthToken: string | null;
    };

/**
 * Here the method is required, unlike in a refresh. The type lets Claude go with "device_code",
 * but the request type below doesn't, and the normalizer throws for that pair.
 */
export interface AgentAuthAcquisitionQuery {
  agent: Agent;
  method: "browser" | "device_code";
  /**
   * Counts only for Claude and only when it is exactly true; false gives the same request as
   * leaving it out.
   */
  claudeLogin?: boolean;
}

/** A sign-in whose result goes to the page, which stores it; the client keeps nothing. */
export type DesktopOnboardingAgentAuthAcquisitionRequest =
  { agent: "claude"; method: "browser"; claudeLogin?: true } | { agent: "codex"; method: "browser" | "device_code" };

export type DesktopOnboardingAgentAuthAcquisitionResult =
  | { agent: "codex"; method: "browser" | "device_code"; authJson: string }
  | ({ agent: "claude" } & ClaudeCapturedCredentials);

/**
 * Both flags may be true, but a preference with both false is refused when the page sets it.
 */
export interface DesktopCodingAgentPreference {
  codex: boolean;
  claudeCode: boolean;
}

export interface DesktopOnboardingAgentStatus {
  codingAgents: DesktopCodingAgentPreference | null;
  codingAgentsUpdatedAt: number | null;
  /**
   * The three statuses are typed as bare objects, so this contract tells whether one is there but
   * not which fields it has.
   */
  codex: object | null;
  claude: object | null;
  hosting: object | null;
}

/**
 * The channel also accepts a bare string or any subset of these fields, so whoever handles the
 * call must fill in the rest.
 */
export interface DesktopProjectDirectoryValidationRequest {
  alias: string | null;
  selectedPath: string;
  /** Null means the client's default selection. */
  selectedProjectRootEntryRelPaths: readonly string[] | null;
  selectedRepoRelPaths: readonly string[] | null;
}
