import { createTurns } from "@orvane/forgebay-core/create-turns";
import { describeError } from "@orvane/forgebay-core/describe-error";
import {
  type CompiledProjectPortForwardingPolicy,
  compileProjectPortForwardingPolicy,
} from "@orvane/port-forwarding/compiled-port-forwarding-policy";
import { buildDesktopPortReconcilePlans } from "@orvane/port-forwarding/desktop-port-reconcile-plans";
import {
  type DesktopPortRuntimeContext,
  desktopPortPoliciesEqual,
  desktopPortRuntimeContextsEqual,
  normalizeDesktopPortRuntimeContext,
} from "@orvane/port-forwarding/desktop-port-runtime-context";
import type { DesktopPortState } from "../../bridge/contract/port-state.ts";
import { MAX_PORT } from "../../foundation/listen-on-loopback-port.ts";
import { createConnectionDrain } from "../claims/create-connection-drain.ts";
import { MIN_UNPRIVILEGED_PORT } from "../claims/create-desktop-localhost-port-listener.ts";
import type { LeasedListenerPlace } from "../claims/open-leased-listener.ts";
import { type PortTimers, systemPortTimers } from "../claims/port-timers.ts";
import { buildDesktopPortState } from "../entries/build-desktop-port-state.ts";
import { createPortStatePublisher, type PortStateListener } from "../entries/create-port-state-publisher.ts";
import { isAlternateOfferable, type PortEntry } from "../entries/port-entry.ts";
import { LOG_TAG } from "../log-tag.ts";
import type { MachineTunnels } from "../tunnel/join-machine-port.ts";
import { createLocalPortClaimer, type LocalPortClaimerDeps } from "./create-local-port-claimer.ts";
import { createPortEntries } from "./create-port-entries.ts";
import { createPortPlacer, stopForward } from "./create-port-placer.ts";
import { createPortRetry } from "./create-port-retry.ts";
import { createPortWatch, type PortDiscovery } from "./create-port-watch.ts";
import { logPolicyBoundary } from "./log-policy-boundary.ts";
import { readReportedPorts } from "./read-reported-ports.ts";

export const SELECTION_DRAIN_MS = 2_000;
/** How often the state is published while ports are being placed. Listeners process the whole list each time. */
const NEWS_EVERY_MS = 200;

export interface DesktopPortForwardManagerOptions
  extends LeasedListenerPlace,
    MachineTunnels,
    Partial<Pick<LocalPortClaimerDeps, "attachToLocalPreviewListener" | "waitForLocalPreviewReady">> {
  /** Only lists the selected machine's ports and claims none: for when localhost belongs to another machine. */
  discoverOnly?: boolean;
  logger?: Pick<Console, "debug">;
  onStateChange?: PortStateListener;
  portDiscovery: PortDiscovery;
  timers?: PortTimers;
}

export interface PortHandOverTarget {
  executionInstanceId: string;
  remotePort: number;
}

export interface DesktopPortForwardManager {
  /** Finds another local port, as the usual one is taken. Keeps it until it is unpinned or the client quits. */
  approveAlternatePort(remotePort: number): void;
  unpinAlternatePort(remotePort: number): void;
  getState(): DesktopPortState;
  /**
   * Stops this manager's forward on a local port, and runs `bindSharedListener` before anything else can claim the
   * port. False when there is no such forward. `bindSharedListener` must not wait for another call of this manager.
   */
  handOverLocalPort(
    localPort: number,
    bindSharedListener: () => Promise<unknown>,
    target?: PortHandOverTarget | null,
  ): Promise<boolean>;
  /** Starts to free all local ports and to end their connections, without waiting for that. */
  prepareForQuit(): void;
  setSelectedAlias(alias: string | null): void;
  /** Fails when the context's policy is invalid. */
  setSelectedRuntimeContext(context: unknown): Promise<void>;
  /** Sets which of the machine's ports aren't forwarded, since stable local URLs serve them. */
  setSuppressedRemotePorts(remotePorts?: readonly unknown[] | null): Promise<void>;
  /** Returns a function that unsubscribes. */
  subscribe(listener: PortStateListener): () => void;
}

/** Brings the ports of the selected machine to this computer's localhost. */
export function createDesktopPortForwardManager({
  attachToLocalPreviewListener = () => null,
  checkLocalhostPort,
  discoverOnly = false,
  listenOnLocalhostPort,
  logger = console,
  onStateChange,
  openProxySocket,
  portDiscovery,
  resolveRuntimeDir,
  timers = systemPortTimers,
  waitForLocalPreviewReady = async () => {},
}: DesktopPortForwardManagerOptions): DesktopPortForwardManager {
  const entries = createPortEntries({
    onVanished: (entry) =>
      queueUnwatched(async () => {
        // The port may have come back while this step waited for its turn.
        if (entries.isVanishing(entry)) await dropEntries([entry]);
      }),
    timers,
  });
  /**
   * Everything that claims or frees ports runs in turn: an entry removed during its claim would leave a listener
   * behind.
   */
  const turns = createTurns();
  let selectedAlias: string | null = null;
  /** The last requested machine. It becomes `selected` when its turn comes. */
  let requested: DesktopPortRuntimeContext | null = null;
  let selected: { context: DesktopPortRuntimeContext; policy: CompiledProjectPortForwardingPolicy } | null = null;
  /** Raised by each selection, so that steps of earlier ones are skipped. */
  let generation = 0;
  let isDisposed = false;
  let suppressedRemotePorts: ReadonlySet<number> = new Set();

  const { getState, publish, subscribe } = createPortStatePublisher(buildState);
  if (onStateChange) subscribe(onStateChange);
  const drain = createConnectionDrain(timers);
  const placer = createPortPlacer({
    claimLocalPort: createLocalPortClaimer({
      attachToLocalPreviewListener,
      checkLocalhostPort,
      drain,
      listenOnLocalhostPort,
      openProxySocket,
      resolveRuntimeDir,
      timers,
      waitForLocalPreviewReady,
    }),
    discoverOnly,
    isSuppressed: (remotePort) => suppressedRemotePorts.has(remotePort),
  });
  const retry = createPortRetry({
    checkLocalhostPort,
    inTurn: queueUnwatched,
    listEntries: entries.list,
    onFreed: reconcile,
    resolveRuntimeDir,
    timers,
  });
  const watch = createPortWatch({
    hasEntries: () => entries.list().length > 0,
    onExpired: (expire) =>
      queueUnwatched(async () => {
        if (expire()) await dropEntries(entries.list());
      }),
    onPorts(list) {
      entries.update(readReportedPorts(list), selected?.context.executionInstanceId ?? null);
      queueUnwatched(reconcile);
    },
    onStatus: publish,
    portDiscovery,
    timers,
  });

  return {
    approveAlternatePort(remotePort) {
      const entry = entries.get(Number(remotePort));
      if (!entry || !isAlternateOfferable(entry)) return;
      entry.alternateApproved = true;
      publish();
      queueUnwatched(reconcile);
    },
    unpinAlternatePort(remotePort) {
      if (!selected) return;
      placer.unpin(selected.context, Number(remotePort));
      const entry = entries.get(Number(remotePort));
      if (!entry) return;
      entry.alternateApproved = false;
      entry.approvedAlternateLocalPort = null;
      publish();
      queueUnwatched(reconcile);
    },
    getState,
    async handOverLocalPort(localPort, bindSharedListener, target = null) {
      let isHandedOver = false;
      await queue(async () => {
        const entry = entries
          .list()
          .find(
            ({ executionInstanceId, forward, remotePort }) =>
              forward?.kind === "listener" &&
              forward.localPort === localPort &&
              (!target || (target.executionInstanceId === executionInstanceId && target.remotePort === remotePort)),
          );
        if (!entry) return;
        await stopForward(entry, SELECTION_DRAIN_MS);
        isHandedOver = true;
        try {
          await bindSharedListener();
        } finally {
          await reconcile();
        }
      });
      return isHandedOver;
    },
    prepareForQuit() {
      isDisposed = true;
      generation++;
      requested = null;
      placer.unpinAll();
      stopWatching();
      queueUnwatched(async () => {
        selected = null;
        await dropEntries(entries.list());
        drain.endAllAfter(0);
      });
    },
    setSelectedAlias(alias) {
      selectedAlias = alias?.trim() || null;
      publish();
    },
    async setSelectedRuntimeContext(value) {
      const context = normalizeDesktopPortRuntimeContext(value);
      const isSameMachine = desktopPortRuntimeContextsEqual(context, requested);
      const isSamePolicy = desktopPortPoliciesEqual(context?.portForwarding ?? null, requested?.portForwarding ?? null);
      if (isDisposed || (isSameMachine && isSamePolicy)) return;
      if (context) selectedAlias = context.primaryAlias;
      requested = context;
      if (!isSameMachine) return switchMachine(context);
      queueUnwatched(async () => {
        select(context);
        await reconcile();
        if (context) logPolicyBoundary(logger, "policy_reconciled", context, entries.list());
      });
    },
    async setSuppressedRemotePorts(remotePorts) {
      const ports = new Set((remotePorts ?? []).map(Number).filter(isSuppressible));
      const isSame =
        ports.size === suppressedRemotePorts.size && [...ports].every((port) => suppressedRemotePorts.has(port));
      if (isSame) return;
      suppressedRemotePorts = ports;
      await queue(reconcile);
    },
    subscribe,
  };

  function buildState(): DesktopPortState {
    return buildDesktopPortState({
      context: selected?.context ?? null,
      discoverOnly,
      entries: entries.list(),
      selectedAlias,
      suppressedRemotePorts,
      ...watch.getStatus(),
    });
  }

  /** Runs the step after those before it, unless another machine is selected by then. */
  function queue(step: () => Promise<void>): Promise<void> {
    const own = generation;
    return turns.take(async () => {
      if (own === generation) await step();
    });
  }

  function queueUnwatched(step: () => Promise<void>): void {
    queue(step).catch((error) =>
      console.error(LOG_TAG, "port forwarding step failed", { error: describeError(error) }),
    );
  }

  async function switchMachine(context: DesktopPortRuntimeContext | null): Promise<void> {
    generation++;
    const own = generation;
    stopWatching();
    await queue(async () => {
      select(context);
      await dropEntries(entries.list());
      drain.endAllAfter(SELECTION_DRAIN_MS);
    });
    if (own !== generation) return;
    if (context) logPolicyBoundary(logger, "runtime_selected", context, entries.list());
    // Not awaited: without a network it takes long, and a sign-out meanwhile must not wait for it.
    void watch.start(context?.executionInstanceId ?? null);
  }

  function select(context: DesktopPortRuntimeContext | null): void {
    selected = context && { context, policy: compileProjectPortForwardingPolicy(context.portForwarding) };
  }

  function stopWatching(): void {
    watch.stop();
    retry.stop();
  }

  /**
   * Frees the entries' local ports. Their connections stay open: a port that is no longer listed may still serve them.
   * Call it only within a queued step.
   */
  async function dropEntries(dropped: readonly PortEntry[]): Promise<void> {
    for (const entry of dropped) entries.remove(entry);
    const stopped = Promise.all(dropped.map((entry) => stopForward(entry, Number.POSITIVE_INFINITY)));
    publish();
    await stopped;
  }

  /** Gives each entry a local port, or the reason why it has none. Call it only within a queued step. */
  async function reconcile(): Promise<void> {
    if (!selected) return;
    const { context, policy } = selected;
    const own = generation;
    const plans = buildDesktopPortReconcilePlans(entries.list(), policy);
    for (const plan of plans) await placer.prepare(plan, context);
    let toldAt = performance.now();
    for (const plan of plans) {
      if (own !== generation) return;
      const { forward } = plan.entry;
      await placer.place(plan, context);
      if (plan.entry.forward === forward || performance.now() - toldAt < NEWS_EVERY_MS) continue;
      publish();
      toldAt = performance.now();
    }
    publish();
    if (own === generation) retry.start();
  }
}

function isSuppressible(port: number): boolean {
  return Number.isInteger(port) && port >= MIN_UNPRIVILEGED_PORT && port <= MAX_PORT;
}
