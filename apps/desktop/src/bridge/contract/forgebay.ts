/*
 * Carries what a page knows about the selected machine to the main process, and port state and
 * menu requests back. The page sends its selection, port context, localhost owner and local
 * preview context over separate channels, which also accept null in place of a machine.
 * `getPortState` fetches the port state once, while `subscribePortState` delivers changes in the
 * same shape. Setters typed to answer `true` have no value for failure, so a failure reaches the
 * page as the handler's error.
 */
import type { DestroyedProjectCleanup } from "@orvane/init-prep/selection/cleanup-destroyed-project";
import type { DesktopPortRuntimeContext } from "@orvane/port-forwarding/desktop-port-runtime-context";
import { event, request } from "./channel.ts";
import { asSent } from "./event-readers.ts";
import type { Agent } from "./onboarding.ts";
import type { SelectedPortState } from "./port-state.ts";

/** Channels that `desktopForgebay` offers to the page directly. */
export const forgebayChannels = {
  syncSelectedAlias: request<(alias: string) => true>("desktop-forgebay:sync-selected-alias", 1),
  setSelectedForgebayState: request<(state: DesktopSelectedForgebayState | null) => true>(
    "desktop-forgebay:set-selected-forgebay-state",
    1,
  ),
  setPortRuntimeContext: request<
    (context: PortRuntimeContextQuery | null, options?: DesktopPortRuntimeContextOptions) => true
  >("desktop-forgebay:set-port-runtime-context", 2),
  setLocalhostOwner: request<(owner: LocalhostOwnerQuery | null) => true>("desktop-forgebay:set-localhost-owner", 1),
  refreshLocalhostOwner: request<(owner: LocalhostOwnerQuery) => boolean>(
    "desktop-forgebay:refresh-localhost-owner",
    1,
  ),
  holdMcpCallbackPort: request<(request: McpCallbackHoldRequest) => McpCallbackHoldResult>(
    "desktop-forgebay:hold-mcp-callback-port",
    1,
  ),
  releaseMcpCallbackPort: request<(holdId: string) => true>("desktop-forgebay:release-mcp-callback-port", 1),
  setLocalPreviewRuntimeContext: request<(context: LocalPreviewContextQuery | null) => true>(
    "desktop-forgebay:set-local-preview-runtime-context",
    1,
  ),
  approveAlternatePort: request<(remotePort: number) => true>("desktop-forgebay:approve-alternate-port", 1),
  unpinAlternatePort: request<(remotePort: number) => true>("desktop-forgebay:unpin-alternate-port", 1),
  setLocalPreviewEnabled: request<(enabled: boolean) => true>("desktop-forgebay:set-local-preview-enabled", 1),
  setLocalPreviewWakeOnRequest: request<(enabled: boolean) => true>(
    "desktop-forgebay:set-local-preview-wake-on-request",
    1,
  ),
  removeLocalPreviewExecutionInstance: request<(executionInstanceId: string) => boolean>(
    "desktop-forgebay:remove-local-preview-execution-instance",
    1,
  ),
  cleanupDestroyedProject: request<
    (request: Partial<DestroyedDesktopProjectCleanupRequest>) => DestroyedProjectCleanup
  >("desktop-forgebay:cleanup-destroyed-project", 1),
  getPortState: request<() => SelectedPortState>("desktop-forgebay:get-port-state"),

  subscribePortState: event("desktop-forgebay:port-state-changed", asSent<SelectedPortState>()),
  subscribeResetSelectedRequested: event("desktop-forgebay:request-reset-selected", asSent<SelectedForgebay>()),
  subscribeRebootSelectedRequested: event("desktop-forgebay:request-reboot-selected", asSent<SelectedForgebay>()),
  subscribeDeleteSelectedProjectRequested: event(
    "desktop-forgebay:request-delete-selected-project",
    asSent<{ source: "application_menu"; alias?: string }>(),
  ),
};

/** Failures come as values, which the page's method turns into errors. */
export const forgebayAgentChannels = {
  refreshAgentAuth: request<(request: { agent: Agent; alias: string }) => { ok: true } | { ok: false; error: string }>(
    "desktop-forgebay:refresh-agent-auth",
    1,
  ),
};

/** The selected machine's details for the application menu. */
export interface DesktopSelectedForgebayState {
  alias: string;
  provider: "e2b";
  powerState: "running" | "sleeping" | null;
  /** The id of the machine that reset and reboot act on, and its name in the menu. */
  resetTargetInstanceId: string | null;
  resetTargetLabel: string | null;
}

/** A machine as pages describe it. Without `portForwarding`, the default rules apply to its ports. */
export interface PortRuntimeContextQuery extends Omit<DesktopPortRuntimeContext, "portForwarding"> {
  /**
   * An interface can't widen a property that it inherits, so the original is omitted above before
   * null and absence are allowed here.
   */
  portForwarding?: DesktopPortRuntimeContext["portForwarding"] | null;
}

/**
 * Both added fields are required, so a page without a power state has to send null and can't leave
 * the field out.
 */
export interface LocalPreviewContextQuery extends PortRuntimeContextQuery {
  powerState: "running" | "sleeping" | null;
  sleepPending: boolean;
}

/**
 * Nests the machine's description under `context` instead of extending it. `setLocalhostOwner`
 * also accepts null, but `refreshLocalhostOwner` needs an owner.
 */
export interface LocalhostOwnerQuery {
  context: PortRuntimeContextQuery;
  label: string;
  /** The thread in which the person has chosen this machine. */
  clientThreadId: string | null;
}

/**
 * The second argument of `setPortRuntimeContext`. Pages may omit it, yet it counts towards the
 * number that the channel states, which is therefore 2; with 1, the options would be left out when
 * the call is sent.
 */
export interface DesktopPortRuntimeContextOptions {
  /** Whether the page knows that localhost can be kept on a machine other than the selected one. */
  localhostOwnerAware: boolean;
}

/**
 * The intersection leaves `portForwarding` with the type it has in `DesktopPortRuntimeContext`. A
 * null that only the page's query allows has to be resolved before a value fits here.
 */
export type DesktopLocalPreviewRuntimeContext = DesktopPortRuntimeContext & LocalPreviewContextQuery;

/**
 * The page supplies `holdId` itself, so it can release a hold without waiting for the result:
 * `releaseMcpCallbackPort` takes nothing but this id.
 */
export interface McpCallbackHoldRequest {
  holdId: string;
  callbackPort: number;
  context: PortRuntimeContextQuery;
}

/**
 * `conflict` and `cancelled` come as answers, not as errors, so a promise that resolves doesn't
 * yet mean that the port is held. Only `forwarding_disabled` has a `reason`, and a caller has to
 * check `status` before reading it.
 */
export type McpCallbackHoldResult =
  | { status: "cancelled" | "conflict" | "ready" }
  | { status: "forwarding_disabled"; reason: "disabled" | "excluded" | "mapped" };

/**
 * The channel takes this as `Partial`, so any field can be absent, `alias` included, besides the
 * nulls allowed here. The receiver has to check for both.
 */
export interface DestroyedDesktopProjectCleanupRequest {
  alias: string;
  canonical: string | null;
  projectFingerprint: string | null;
  projectId: string | null;
  providerInstanceId: string | null;
}

/**
 * What the reset and reboot events carry. `instanceId` may be absent, and a listener then has only
 * the alias to go by.
 */
interface SelectedForgebay {
  alias: string;
  instanceId?: string;
}
