import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { DesktopPortRuntimeStatus } from "../../bridge/contract/port-state.ts";
import type { PortTimer, PortTimers } from "../claims/port-timers.ts";
import type { DesktopPortForwardRuntimeAdapter } from "../tunnel/create-desktop-port-forward-runtime-adapter.ts";

const RECONNECT_MS = 1_000;
export const STALE_SUBSCRIPTION_GRACE_MS = 5_000;

export type PortDiscovery = Pick<
  DesktopPortForwardRuntimeAdapter,
  "subscribeInstancePorts" | "subscribeToConnectionState"
>;

export interface PortWatchDeps {
  hasEntries(): boolean;
  /**
   * Called when the last list may be too old to trust. Call `expire` within a queued step, and drop the entries if that
   * returns true.
   */
  onExpired(expire: () => boolean): void;
  onPorts(list: readonly unknown[]): void;
  onStatus(): void;
  portDiscovery: PortDiscovery;
  timers: PortTimers;
}

interface Session {
  instanceId: string;
  isConnected?: boolean;
  subscriptions: { unsubscribe(): void }[];
}

/** Follows the list of a machine's ports, through failures and lost connections. */
export function createPortWatch({ hasEntries, onExpired, onPorts, onStatus, portDiscovery, timers }: PortWatchDeps) {
  let status: DesktopPortRuntimeStatus = "waiting";
  let error: string | null = null;
  /** The current subscriptions. Reports of earlier ones are ignored. */
  let session: Session | null = null;
  let starting: Promise<void> = Promise.resolve();
  let reconnectTimer: PortTimer | null = null;
  let staleTimer: PortTimer | null = null;
  /** Set after a failed query or an expired list: the status is "connected" again only once a new list has come. */
  let isListNeeded = false;

  return {
    getStatus: () => ({ status, error }),
    stop,
    /** Resolves when subscribed, or when that has failed and will be tried again. */
    async start(instanceId: string | null): Promise<void> {
      stop();
      if (instanceId === null) setStatus("waiting");
      else await subscribe(instanceId);
    },
  };

  function stop(): void {
    endSession();
    clearStaleTimer();
    isListNeeded = false;
  }

  function endSession(): void {
    clearReconnectTimer();
    for (const subscription of session?.subscriptions ?? []) subscription.unsubscribe();
    session = null;
  }

  function subscribe(instanceId: string): Promise<void> {
    endSession();
    const own: Session = { instanceId, subscriptions: [] };
    session = own;
    if (!hasEntries()) setStatus("waiting");
    starting = followPorts(own).then((isFollowing) => (isFollowing ? followConnection(own) : undefined));
    return starting;
  }

  async function followPorts(own: Session): Promise<boolean> {
    try {
      const subscription = await portDiscovery.subscribeInstancePorts({
        instanceId: own.instanceId,
        onUpdate: (list) => own === session && takeList(list),
        onError: (failure) => own === session && takeFailure(failure),
      });
      if (!keep(own, subscription)) return false;
      const list = subscription.getCurrentValue();
      if (list) takeList(list);
      return true;
    } catch (failure) {
      if (own === session) takeFailure(failure);
      return false;
    }
  }

  /** Ignores failures, since the list alone is enough. */
  async function followConnection(own: Session): Promise<void> {
    try {
      const subscription = await portDiscovery.subscribeToConnectionState({
        onUpdate: ({ isWebSocketConnected }) => own === session && takeConnection(own, isWebSocketConnected),
      });
      if (!keep(own, subscription)) return;
      const state = subscription.getCurrentValue();
      if (state) takeConnection(own, state.isWebSocketConnected);
    } catch {}
  }

  function keep(own: Session, subscription: { unsubscribe(): void }): boolean {
    if (own === session) own.subscriptions.push(subscription);
    else subscription.unsubscribe();
    return own === session;
  }

  function takeList(list: readonly unknown[]): void {
    isListNeeded = false;
    clearReconnectTimer();
    clearStaleTimer();
    setStatus("connected");
    onPorts(list);
  }

  function takeFailure(failure: unknown): void {
    isListNeeded = true;
    const text = errorMessage(failure) || null;
    if (hasEntries()) beginStaleWindow(text);
    else setStatus("error", text);
    reconnect();
  }

  function takeConnection(own: Session, isConnected: boolean): void {
    const isBack = isConnected && own.isConnected === false;
    own.isConnected = isConnected;
    if (!isConnected) {
      if (status !== "waiting" || hasEntries()) beginStaleWindow(error);
    } else if (isListNeeded) {
      if (isBack) reconnect();
    } else {
      clearStaleTimer();
      if (status === "stale") setStatus("connected");
    }
  }

  function reconnect(): void {
    reconnectTimer ??= timers.after(RECONNECT_MS, async () => {
      const own = session;
      await starting;
      if (own && own === session) void subscribe(own.instanceId);
    });
  }

  /** Reconnecting doesn't extend this time, or a list that can't be read any more would be trusted for ever. */
  function beginStaleWindow(text: string | null): void {
    setStatus("stale", text);
    if (staleTimer) return;
    const own = timers.after(STALE_SUBSCRIPTION_GRACE_MS, () =>
      onExpired(() => {
        if (staleTimer !== own) return false;
        staleTimer = null;
        isListNeeded = true;
        // Not published here, but together with the dropped entries.
        status = error ? "error" : "waiting";
        return true;
      }),
    );
    staleTimer = own;
  }

  function clearReconnectTimer(): void {
    reconnectTimer?.cancel();
    reconnectTimer = null;
  }

  function clearStaleTimer(): void {
    staleTimer?.cancel();
    staleTimer = null;
  }

  function setStatus(nextStatus: DesktopPortRuntimeStatus, nextError: string | null = null): void {
    status = nextStatus;
    error = nextError;
    onStatus();
  }
}
