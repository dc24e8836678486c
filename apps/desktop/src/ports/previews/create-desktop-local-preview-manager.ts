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
  /** Where plain localhost has to lead to a sign-in or to the editor. */
  reservedPorts: readonly number[];
  /** Stops this client's own forward on a local port and runs `bindSharedListener` in its place. */
  handOverOrdinaryPort(localPort: number, bindSharedListener: () => Promise<void>): Promise<boolean>;
}

export interface PlainRoute extends OrdinaryRoute {
  localPort: number;
  /** Ends its connections once it is released. */
  drain?: ConnectionDrain;
}

export interface PlainRouteAttachment {
  /** Connections may live on for the drain time. */
  release(drainMs: number): Promise<void>;
}

export type DesktopLocalPreviewManager = ReturnType<typeof createDesktopLocalPreviewManager>;

/** Keeps the stable addresses of machines working, also while other machines are selected, asleep or out of reach. */
export function createDesktopLocalPreviewManager(deps: DesktopLocalPreviewManagerDeps) {
  const pins = createLocalPreviewPins(deps);
  const passes = createTurns();
  const { subscribe, tell } = createPortStateListeners<LocalPreviewSelectedState>();
  const handingOver = new Set<number>();
  const listeners = createLocalPreviewListeners({ ...deps, onHeldByOwnForward: requestHandOver });
  const follower = createPinnedPortFollower({ changePorts, findSelectedPin, readReportedPorts });
  /** As the last pass left them. */
  let obstacles: LocalPreviewObstacles = new Map();
  let selected: LocalPreviewContext | null = null;
  let portState: LocalPreviewPortState | null = null;
  let firstPass: Promise<void> | null = null;
  let isDisposed = false;
  let retryTimer: NodeJS.Timeout | undefined;
  let publishedText = "";

  return {
    /** Resolves when the first listeners are there: ordinary forwards come second to them. */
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
      // A port is kept off plain localhost before its stable address needs it, and given back after.
      if (findSelectedPin()) await runAll(suppressPorts, reconcile);
      else await runAll(reconcile, suppressPorts);
      publish();
    },

    async setSelectedPortState(state: LocalPreviewPortState | null): Promise<void> {
      portState = state;
      if (!(await follower.follow())) publish();
    },

    /** Adds what localhost really leads to, when that is a machine other than the selected one. */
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

    /** For a project that is gone with all its machines. */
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

    /** Has plain localhost lead to this route on a port of stable addresses. Null when there is none on the port. */
    attachSelectedOrdinaryRoute: (route: PlainRoute) => attach("forward", route),

    /** The same for a sign-in that ends there. It comes first to plain localhost. */
    async attachSignInRoute(route: PlainRoute): Promise<PlainRouteAttachment | null> {
      // The address may have taken the port just now: the machine has opened it for this very sign-in.
      await reconcile();
      return attach("sign-in", route);
    },

    async prepareForQuit(): Promise<void> {
      isDisposed = true;
      listeners.refuseAll();
      follower.cancel();
      clearTimeout(retryTimer);
      // A listener that is being opened would outlive the rest.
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

  /** None while the port state is another machine's. */
  function listSelectedPorts(): number[] {
    const isSelected = selected && portState?.executionInstanceId === selected.executionInstanceId;
    return isSelected ? listPorts(portState!) : [];
  }

  /** Null while nobody can tell which ports the selected machine has: its addresses stay then. */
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
    // A full disk must not keep the listeners from matching the pins.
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
      // Nobody else reaches the account's machines, and this computer's own programs may want the ports.
      // Undefined while nobody can tell, as with too many files open.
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

  /** Never waited for in a pass: the hand-over itself runs one. */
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
