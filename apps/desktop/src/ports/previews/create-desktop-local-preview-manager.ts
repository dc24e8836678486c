import { isDeepStrictEqual } from "node:util";
import { createTurns } from "@orvane/forgebay-core/create-turns";
import { readText } from "@orvane/forgebay-core/read-value";
import { runAll } from "@orvane/forgebay-core/run-all";
import type { LocalPreviewSelectedState } from "../../bridge/contract/port-state.ts";
import type { LocalPreviewPin } from "../../settings/desktop-settings.ts";
import type { ConnectionDrain } from "../claims/create-connection-drain.ts";
import type { LeasedListenerPlace } from "../claims/open-leased-listener.ts";
import { createPortStateListeners } from "../entries/create-port-state-publisher.ts";
import type { MachineTunnels } from "../tunnel/join-machine-port.ts";
import {
  buildLocalPreviewSelectedState,
  getLocalPreviewRouteKey,
  type LocalPreviewObstacles,
} from "./build-local-preview-selected-state.ts";
import { createLocalPreviewListeners, type PlainRouteUser } from "./create-local-preview-listeners.ts";
import { createLocalPreviewPins, type LocalPreviewPinStore } from "./create-local-preview-pins.ts";
import { createPinnedPortFollower } from "./create-pinned-port-follower.ts";
import { deriveLocalPreviewHostnameLabel } from "./derive-local-preview-hostname-label.ts";
import { type LocalPreviewPortState, listEligiblePorts, mergePorts } from "./list-eligible-ports.ts";
import { getLocalPreviewPinKey, type LocalPreviewContext, readLocalPreviewContext } from "./local-preview-context.ts";
import type { OrdinaryRoute } from "./route-local-preview-connection.ts";

const LISTENER_RETRY_MS = 1_000;

export interface DesktopLocalPreviewManagerDeps extends MachineTunnels, LeasedListenerPlace, LocalPreviewPinStore {
  /** Keeps ports of the selected machine off plain localhost. */
  setSuppressedRemotePorts(ports: number[]): Promise<void>;
  readViewerUserId(): Promise<string | null>;
  /** Ports on which plain localhost must reach a sign-in or the editor. They get no stable addresses. */
  reservedPorts: readonly number[];
  /** Stops this client's own forward on a local port and runs `bindSharedListener` in its place. */
  handOverOrdinaryPort(localPort: number, bindSharedListener: () => Promise<void>): Promise<boolean>;
}

export interface PlainRoute extends OrdinaryRoute {
  localPort: number;
  /** Ends the route's connections once the route is released. */
  drain?: ConnectionDrain;
}

export interface PlainRouteAttachment {
  /** Connections may live on for the drain time. */
  release(drainMs: number): Promise<void>;
}

export type DesktopLocalPreviewManager = ReturnType<typeof createDesktopLocalPreviewManager>;

/** Serves the stable addresses of machines, even of those that aren't selected, are asleep or can't be reached. */
export function createDesktopLocalPreviewManager(deps: DesktopLocalPreviewManagerDeps) {
  const pins = createLocalPreviewPins(deps);
  const passes = createTurns();
  const { subscribe, tell } = createPortStateListeners<LocalPreviewSelectedState>();
  const handingOver = new Set<number>();
  const listeners = createLocalPreviewListeners({ ...deps, onHeldByOwnForward: requestHandOver });
  const follower = createPinnedPortFollower({ changePorts, findSelectedPin, readReportedPorts });
  /** Why the last pass couldn't claim the local ports of some routes. */
  let obstacles: LocalPreviewObstacles = new Map();
  let selected: LocalPreviewContext | null = null;
  let portState: LocalPreviewPortState | null = null;
  let firstPass: Promise<void> | null = null;
  let isDisposed = false;
  let retryTimer: NodeJS.Timeout | undefined;
  let publishedText = "";

  return {
    /** Resolves when the first listeners are open. They have priority over ordinary forwards. */
    async start(): Promise<void> {
      if (isDisposed) return;
      firstPass ??= reconcile();
      await firstPass;
    },

    subscribe,
    getSelectedState,

    /** Call it after every change of the stored sign-in. */
    handleAuthChange: () => queuePass({ onlyChanges: true }),

    async setSelectedRuntimeContext(value: unknown): Promise<void> {
      const context = readLocalPreviewContext(value);
      if (isDeepStrictEqual(context, selected)) return;
      const lastKey = selected && getLocalPreviewPinKey(selected);
      selected = context;
      if (context && lastKey === getLocalPreviewPinKey(context)) {
        if (await follower.follow()) return;
      } else {
        follower.cancel();
      }
      // Suppresses ordinary forwards before stable addresses take their ports, but lifts the suppression last.
      if (findSelectedPin()) await runAll(suppressPorts, reconcile);
      else await runAll(reconcile, suppressPorts);
      publish();
    },

    async setSelectedPortState(state: LocalPreviewPortState | null): Promise<void> {
      portState = state;
      if (!(await follower.follow())) publish();
    },

    /**
     * Adds stable addresses for new ports of the machine that localhost leads to. Does nothing if that is the selected
     * machine, or if it has no stable addresses.
     */
    async addRoutedPorts(state: LocalPreviewPortState): Promise<void> {
      const { executionInstanceId, projectFingerprint, status } = state;
      if (status !== "connected" || !executionInstanceId || !projectFingerprint) return;
      const pin = pins.find({ executionInstanceId, projectFingerprint });
      if (!pin || pin === findSelectedPin()) return;
      const ports = mergePorts(pin.ports, listPorts(state));
      if (ports.length === pin.ports.length) return;
      pin.ports = ports;
      await runAll(pins.save, reconcile);
    },

    async enableSelected(): Promise<void> {
      if (!selected) throw new Error("Select a forgebay before enabling local previews.");
      const { alias, computeProvider, executionInstanceId, projectFingerprint } = selected;
      pins.put({
        alias,
        computeProvider,
        executionInstanceId,
        projectFingerprint,
        wakeOnRequest: false,
        ports: listSelectedPorts(),
      });
      await runAll(pins.save, suppressPorts, reconcile);
    },

    async disableSelected(): Promise<void> {
      if (!selected) return;
      follower.cancel();
      const selectedPin = findSelectedPin();
      await removePins((pin) => pin === selectedPin);
    },

    /** False when the machine had no stable addresses. */
    async removeExecutionInstance(executionInstanceId: string): Promise<boolean> {
      const id = readText(executionInstanceId);
      if (!id) throw new Error("Local preview execution identity is required.");
      return removePins((pin) => pin.executionInstanceId === id);
    },

    /** Removes the stable addresses of a deleted project's machines. */
    removeProject: (projectFingerprint: string) =>
      removePins((pin) => pin.projectFingerprint === projectFingerprint && pins.list().includes(pin)),

    async setSelectedWakeOnRequest(enabled: boolean): Promise<void> {
      if (typeof enabled !== "boolean") throw new Error("Local preview wake-on-request state must be a boolean.");
      const pin = findSelectedPin();
      if (!pin) throw new Error("Enable local URLs before changing wake on request.");
      if (pin.wakeOnRequest === enabled) return;
      pin.wakeOnRequest = enabled;
      try {
        await pins.save();
      } catch (error) {
        pin.wakeOnRequest = !enabled;
        throw error;
      }
      publish();
    },

    /** On a port with stable addresses, forwards plain localhost to this route. Returns null for other ports. */
    attachSelectedOrdinaryRoute: (route: PlainRoute) => attach("forward", route),

    /** Forwards plain localhost to the callback of a sign-in, which has priority over an ordinary forward. */
    async attachSignInRoute(route: PlainRoute): Promise<PlainRouteAttachment | null> {
      // The machine has just opened this port for the sign-in. Waits in case a stable address is claiming it right now.
      await reconcile();
      return attach("sign-in", route);
    },

    async prepareForQuit(): Promise<void> {
      isDisposed = true;
      listeners.refuseAll();
      follower.cancel();
      clearTimeout(retryTimer);
      // Waits for listeners that are being opened, which would otherwise stay open.
      await Promise.allSettled([deps.setSuppressedRemotePorts([]), passes.whenIdle()]);
      await listeners.closeAll();
    },
  };

  function attach(user: PlainRouteUser, { drain, localPort, ...route }: PlainRoute): PlainRouteAttachment | null {
    const detach = listeners.attach(localPort, user, route, drain);
    if (!detach) return null;
    return {
      async release(drainMs) {
        detach(drainMs);
        await reconcile();
      },
    };
  }

  function findSelectedPin(): LocalPreviewPin | undefined {
    return pins.find(selected);
  }

  function listPorts(state: LocalPreviewPortState): number[] {
    return listEligiblePorts(state).filter((port) => !deps.reservedPorts.includes(port));
  }

  /** Empty while the port state belongs to another machine. */
  function listSelectedPorts(): number[] {
    const isSelected = selected && portState?.executionInstanceId === selected.executionInstanceId;
    return isSelected ? listPorts(portState!) : [];
  }

  /** Null while it is unknown which ports the selected machine has. Its addresses stay then. */
  function readReportedPorts(): number[] | null {
    if (!selected || portState?.executionInstanceId !== selected.executionInstanceId) return null;
    if (portState.status !== "connected" || selected.sleepPending || selected.powerState === "sleeping") return null;
    return listSelectedPorts();
  }

  async function removePins(isGone: (pin: LocalPreviewPin) => boolean): Promise<boolean> {
    const hasRemoved = pins.remove(isGone);
    if (hasRemoved) await runAll(pins.save, reconcile, suppressPorts);
    return hasRemoved;
  }

  async function changePorts(pin: LocalPreviewPin, ports: number[]): Promise<void> {
    pin.ports = ports;
    // Continues if saving fails, as on a full disk: the listeners must match the pins.
    await runAll(pins.save, suppressPorts, reconcile);
  }

  async function suppressPorts(): Promise<void> {
    await deps.setSuppressedRemotePorts([...(findSelectedPin()?.ports ?? [])]);
  }

  function reconcile(): Promise<void> {
    return queuePass({ onlyChanges: false });
  }

  async function queuePass({ onlyChanges }: { onlyChanges: boolean }): Promise<void> {
    await passes.take(async () => {
      if (!firstPass || isDisposed) return;
      // Frees the ports of other accounts' machines: this account can't reach them, and local programs may need the
      // ports. Undefined when the account can't be read, as with too many open files.
      const viewer = await deps.readViewerUserId().catch(() => undefined);
      pins.setViewer(viewer ?? null);
      const hasAll = (await listeners.serve(pins.listRoutes())) && viewer !== undefined;
      clearTimeout(retryTimer);
      if (!hasAll && !isDisposed) {
        retryTimer = setTimeout(() => queuePass({ onlyChanges: true }).catch(() => {}), LISTENER_RETRY_MS).unref();
      }
      obstacles = findObstacles();
      publish({ onlyChanges });
    });
  }

  function findObstacles(): LocalPreviewObstacles {
    return new Map(
      pins
        .list()
        .flatMap((pin) =>
          pin.ports.map((port) => [
            getLocalPreviewRouteKey(pin, port),
            listeners.isServing(port, deriveLocalPreviewHostnameLabel(pin.executionInstanceId))
              ? null
              : listeners.explainAbsence(port),
          ]),
        ),
    );
  }

  /**
   * Called in a pass, which mustn't await the hand-over: the hand-over runs a pass of its own, which has to wait for
   * this pass.
   */
  function requestHandOver(port: number): void {
    if (handingOver.has(port)) return;
    handingOver.add(port);
    deps
      .handOverOrdinaryPort(port, reconcile)
      .catch(() => {})
      .finally(() => handingOver.delete(port));
  }

  function getSelectedState(): LocalPreviewSelectedState {
    return buildLocalPreviewSelectedState({
      executionInstanceId: selected?.executionInstanceId ?? null,
      pin: findSelectedPin(),
      reportedPorts: listSelectedPorts(),
      obstacles,
    });
  }

  function publish({ onlyChanges = false } = {}): void {
    const state = getSelectedState();
    const text = JSON.stringify(state);
    if (onlyChanges && text === publishedText) return;
    publishedText = text;
    tell(state);
  }
}
