import type { PlatformWindow } from "../../../platform/windows.ts";
import type { DesktopOnboardingState } from "../../../settings/onboarding-state.ts";
import type { DesktopAuthStorage } from "../../../sign-in/auth-storage.ts";
import type { DesktopBrowserSignIn } from "../../../sign-in/browser-sign-in.ts";
import type {
  LoopbackOauthAuthorizeRequest,
  LoopbackOauthCompletion,
  LoopbackOauthListener,
  McpOauthReceipt,
} from "../contract/integrations.ts";
import type {
  Agent,
  DesktopAgentAuthProgressEvent,
  DesktopOnboardingAgentAuthAcquisitionRequest,
  DesktopOnboardingAgentAuthRefreshRequest,
  DesktopOnboardingAgentStatus,
  DesktopProjectDirectoryValidationRequest,
  DesktopProjectPick,
  DesktopProjectValidationResult,
} from "../contract/onboarding.ts";
import { answering, missing } from "./operation.ts";

/**
 * Not exported, since each runtime export of this module becomes a component under its own name.
 */
const NO_SIGN_IN = "Desktop sign-in unavailable.";

/**
 * Even the read throws, so a client without storage can't be mistaken for one whose storage is
 * empty.
 */
export const authStorage = {
  getItem: missing<DesktopAuthStorage["getItem"]>(NO_SIGN_IN),
  setItem: missing<DesktopAuthStorage["setItem"]>(NO_SIGN_IN),
  setItems: missing<DesktopAuthStorage["setItems"]>(NO_SIGN_IN),
  removeItem: missing<DesktopAuthStorage["removeItem"]>(NO_SIGN_IN),
};

/**
 * The sign-in's result is typed `unknown`, so callers can rely on its completion but not on any
 * value.
 */
export const browserSignIn = {
  resolveDesktopControlPlaneBaseUrl: missing<() => string>(NO_SIGN_IN),
  signInWithDesktopBrowser: missing<(signIn: DesktopBrowserSignIn) => Promise<unknown>>(NO_SIGN_IN),
};

/**
 * Joined to a request by intersection, so the callback travels in the same object as the data. IPC
 * can't carry functions, so it has to be added on the main process's side.
 */
interface Progress {
  onProgress(event: DesktopAgentAuthProgressEvent): void;
}

/** Sign-ins of the coding agents. */
export const agentAuth = {
  refreshDesktopAgentAuth: missing<
    (
      request: (DesktopOnboardingAgentAuthRefreshRequest & Progress) | { agent: Agent; alias: string },
    ) => Promise<unknown>
  >("Desktop agent auth refresh unavailable."),
  acquireDesktopAgentAuth: missing<
    (request: DesktopOnboardingAgentAuthAcquisitionRequest & Progress) => Promise<unknown>
  >("Desktop agent auth acquisition unavailable."),
  cancelDesktopAgentAuth: missing<(request: { agent: Agent }) => Promise<{ canceled: boolean }>>(
    "Desktop onboarding agent cancellation unavailable.",
  ),
  disconnectDesktopAgentAuth: missing<(request: { agent: Agent }) => Promise<{ ok: true }>>(
    "Desktop onboarding agent disconnect unavailable.",
  ),
  getDesktopOnboardingAgentStatus: answering<() => Promise<DesktopOnboardingAgentStatus>>({
    claude: null,
    codex: null,
    codingAgents: null,
    codingAgentsUpdatedAt: null,
    hosting: null,
  }),
};

/** Where the signed-in account is in its first steps. */
export const onboardingStore = {
  getState: answering<() => Promise<DesktopOnboardingState | null>>(null),
  setState: missing<(state: DesktopOnboardingState) => Promise<DesktopOnboardingState>>(
    "Desktop onboarding state unavailable.",
  ),
  clearState: answering<() => Promise<DesktopOnboardingState | null>>(null),
};

/**
 * Even the list of setups throws, because an empty list would claim that none is in progress.
 * `validateProjectAlias` is the one operation here that isn't typed as a Promise.
 */
export const projectSelection = {
  pickProjectDirectory: missing<
    (pick: { parentWindow: PlatformWindow | null; selectedPath: string | null }) => Promise<DesktopProjectPick>
  >("Desktop project picker unavailable."),
  listInProgressSetups: missing<() => Promise<object[]>>("Desktop in-progress setup list unavailable."),
  validateProjectDirectory: missing<
    (request: DesktopProjectDirectoryValidationRequest) => Promise<DesktopProjectValidationResult>
  >("Desktop project validation unavailable."),
  validateProjectAlias: missing<(request: { alias: string }) => object>(
    "Desktop project alias validation unavailable.",
  ),
};

/**
 * Cancelling answers false, as no authorization can be running where `authorize` throws.
 */
export const mcpOauth = {
  authorize: missing<(request: unknown) => Promise<McpOauthReceipt>>("Desktop MCP authorization unavailable."),
  cancel: answering<(request: unknown) => Promise<boolean>>(false),
};

const NO_AWS = "Desktop AWS sign-in unavailable.";

/**
 * Without a component a flow ends at `prepare`, which throws. A late `cancel` still gets false
 * instead of an error, so clean-up code needs no special case.
 */
export const awsIdentityCenter = {
  prepare: missing<(request: { region: string }) => Promise<LoopbackOauthListener>>(NO_AWS),
  authorize: missing<(request: LoopbackOauthAuthorizeRequest) => Promise<LoopbackOauthCompletion>>(NO_AWS),
  cancel: answering<(request: { flowId: string }) => Promise<boolean>>(false),
};

const NO_GOOGLE_CLOUD = "Desktop Google Cloud sign-in unavailable.";

/**
 * Unlike the AWS table, `prepare` asks for no region. A component that supplies only `prepare` and
 * `authorize` keeps this `cancel`, which answers false.
 */
export const googleCloud = {
  prepare: missing<(request: object) => Promise<LoopbackOauthListener>>(NO_GOOGLE_CLOUD),
  authorize: missing<(request: LoopbackOauthAuthorizeRequest) => Promise<LoopbackOauthCompletion>>(NO_GOOGLE_CLOUD),
  cancel: answering<(request: { flowId: string }) => Promise<boolean>>(false),
};
