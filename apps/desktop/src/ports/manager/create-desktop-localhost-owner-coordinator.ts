import { createTurns } from "@orvane/forgebay-core/create-turns";
import { runAll } from "@orvane/forgebay-core/run-all";
import {
  type DesktopPortRuntimeContext,
  desktopPortPoliciesEqual,
  desktopPortRuntimeContextsEqual,
  normalizeDesktopPortRuntimeContext,
} from "@orvane/port-forwarding/desktop-port-runtime-context";
import type { DesktopPortState, LocalhostOwnerSummary, OwnedPortState } from "../../bridge/contract/port-state.ts";
import {
  type DesktopLocalhostOwner,
  type DesktopLocalhostOwners,
  normalizeDesktopLocalhostOwner,
} from "../../settings/localhost-owners.ts";
import { createPortStateListeners } from "../entries/create-port-state-publisher.ts";
import type { DesktopPortForwardManager } from "./create-desktop-port-forward-manager.ts";

type CoordinatedManager = Pick<
  DesktopPortForwardManager,
  "getState" | "prepareForQuit" | "setSelectedRuntimeContext" | "setSuppressedRemotePorts" | "subscribe"
>;

export interface LocalhostOwnerCoordinatorDeps {
  /** Describes the selected machine's ports while localhost is kept on another machine. */
  discoveryManager: CoordinatedManager;
  forwardingManager: CoordinatedManager;
  getStoredOwners(): DesktopLocalhostOwners;
  /** Called when another account has signed in, or the current one has signed out. */
  onAccountChange?(): Promise<unknown>;
  readViewerUserId(): Promise<string | null>;
  saveStoredOwners(owners: DesktopLocalhostOwners): Promise<unknown>;
}

export type DesktopLocalhostOwnerCoordinator = ReturnType<typeof createDesktopLocalhostOwnerCoordinator>;

/** Decides which machine gets localhost: the selected one, or the one on which the account keeps it. */
export function createDesktopLocalhostOwnerCoordinator({
  discoveryManager,
  forwardingManager,
  getStoredOwners,
  onAccountChange = async () => {},
  readViewerUserId,
  saveStoredOwners,
}: LocalhostOwnerCoordinatorDeps) {
  const turns = createTurns();
  const { subscribe, tell } = createPortStateListeners<OwnedPortState>();
  let owners = getStoredOwners();
  let selected: DesktopPortRuntimeContext | null = null;
  /** Whether the page supports localhost owners; older ones don't. While false, localhost follows the selection. */
  let isOwnerAware = false;
  /** Undefined until it is read, null when nobody is signed in. */
  let viewerUserId: string | null | undefined;
  let suppressedRemotePorts: readonly unknown[] = [];
  let discovered: DesktopPortRuntimeContext | null = null;
  /** False from a change until both managers have applied it, so that repeating a call retries after a failure. */
  let isRouted = true;

  forwardingManager.subscribe(publish);
  discoveryManager.subscribe(() => discovered && publish());

  return {
    /** The selected machine's ports, as the page shows them. */
    getState,
    /** The ports forwarded to localhost: those of the machine on which it is kept, or else the selected machine's. */
    getRoutedState(): DesktopPortState {
      const state = forwardingManager.getState();
      const owner = findActiveOwner();
      return owner ? { ...state, portRuntimeLabel: owner.label } : state;
    },
    /** Call it after every change of the stored sign-in. */
    handleAuthChange: () => turns.take(followAccount),
    prepareForQuit(): void {
      forwardingManager.prepareForQuit();
      discoveryManager.prepareForQuit();
    },
    /** Updates the current owner. Returns false if localhost is kept on another machine or on none. */
    refreshLocalhostOwner: (value: unknown) =>
      turns.take(async () => {
        const owner = readOwner(value);
        await readViewer();
        const current = findActiveOwner();
        if (current?.context.executionInstanceId !== owner.context.executionInstanceId) return false;
        if (isSameOwner(current, owner)) return true;
        await saveOwner(owner);
        await route();
        return true;
      }),
    /** Call it when a project is gone: localhost no longer stays on a machine of this project. */
    releaseProject: (projectFingerprint: string) =>
      turns.take(async () => {
        const userId = await readViewer();
        if (!userId || owners[userId]?.context.projectFingerprint !== projectFingerprint) return;
        await saveOwner(null);
        await route();
      }),
    /** Keeps localhost on a machine for the signed-in account; null has it follow the selection again. */
    setLocalhostOwner: (value: unknown) =>
      turns.take(async () => {
        const owner = value === null ? null : readOwner(value);
        if (!(await readViewer())) throw new Error("Sign in to keep localhost on a forgebay.");
        await saveOwner(owner);
        isOwnerAware = true;
        await route();
      }),
    setPortRuntimeContext: (value: unknown, { localhostOwnerAware }: { localhostOwnerAware: boolean }) =>
      turns.take(async () => {
        const context = normalizeDesktopPortRuntimeContext(value);
        isRouted &&= isSameContext(context, selected) && localhostOwnerAware === isOwnerAware;
        selected = context;
        isOwnerAware = localhostOwnerAware;
        await readViewer();
        const owner = findOutdatedOwner();
        if (isRouted && !owner) return;
        await runAll(async () => owner && (await saveOwner(owner)), route);
      }),
    /**
     * Sets the ports that are served only at stable addresses, not on plain localhost. While localhost is kept on a
     * machine, the list is only remembered: that machine's ports are on plain localhost, whether they have a stable
     * address or not.
     */
    setSuppressedRemotePorts: (remotePorts?: readonly unknown[] | null) =>
      turns.take(async () => {
        suppressedRemotePorts = [...(remotePorts ?? [])];
        if (!findActiveOwner()) await forwardingManager.setSuppressedRemotePorts(suppressedRemotePorts);
      }),
    subscribe,
  };

  function getState(): OwnedPortState {
    const owner = findActiveOwner();
    return {
      ...(discovered ? discoveryManager : forwardingManager).getState(),
      localhostOwner: owner && summarize(owner),
    };
  }

  function publish(): void {
    tell(getState());
  }

  function findActiveOwner(): DesktopLocalhostOwner | null {
    return (isOwnerAware && viewerUserId && owners[viewerUserId]) || null;
  }

  /** The current owner with its project's latest policy; null if there is nothing to update. */
  function findOutdatedOwner(): DesktopLocalhostOwner | null {
    const owner = findActiveOwner();
    if (!owner || owner.context.projectFingerprint !== selected?.projectFingerprint) return null;
    const { portForwarding } = selected;
    if (desktopPortPoliciesEqual(owner.context.portForwarding, portForwarding)) return null;
    return { ...owner, context: { ...owner.context, portForwarding } };
  }

  async function readViewer(): Promise<string | null> {
    if (viewerUserId === undefined) viewerUserId = await readViewerUserId();
    return viewerUserId;
  }

  async function saveOwner(owner: DesktopLocalhostOwner | null): Promise<void> {
    const { [viewerUserId!]: _previous, ...others } = owners;
    const nextOwners = owner ? { ...others, [viewerUserId!]: owner } : others;
    await saveStoredOwners(nextOwners);
    owners = nextOwners;
  }

  async function followAccount(): Promise<void> {
    let nextUserId: string | null = null;
    await runAll(
      async () => {
        nextUserId = await readViewerUserId();
      },
      // Runs even if the sign-in can't be read: the old account's machine must not stay on localhost.
      async () => {
        if (nextUserId === viewerUserId) return;
        viewerUserId = nextUserId;
        selected = null;
        isOwnerAware = false;
        await runAll(route, onAccountChange);
      },
    );
  }

  async function route(): Promise<void> {
    isRouted = false;
    const viewer = await readViewer();
    const owner = findActiveOwner();
    const routed = viewer ? (owner?.context ?? selected) : null;
    const isElsewhere = owner && selected && selected.executionInstanceId !== owner.context.executionInstanceId;
    discovered = isElsewhere ? selected : null;

    const select = () => forwardingManager.setSelectedRuntimeContext(routed);
    const suppress = () => forwardingManager.setSuppressedRemotePorts(owner ? [] : suppressedRemotePorts);
    await runAll(
      // Ports are suppressed before the machine changes, and allowed again only after: none is claimed in between.
      ...(owner ? [select, suppress] : [suppress, select]),
      () => discoveryManager.setSelectedRuntimeContext(discovered),
    );
    isRouted = true;
    publish();
  }
}

function readOwner(value: unknown): DesktopLocalhostOwner {
  const owner = normalizeDesktopLocalhostOwner(value);
  if (!owner) throw new Error("Invalid localhost owner.");
  return owner;
}

function isSameOwner(left: DesktopLocalhostOwner, right: DesktopLocalhostOwner): boolean {
  return (
    left.label === right.label &&
    left.clientThreadId === right.clientThreadId &&
    isSameContext(left.context, right.context)
  );
}

function isSameContext(left: DesktopPortRuntimeContext | null, right: DesktopPortRuntimeContext | null): boolean {
  return (
    desktopPortRuntimeContextsEqual(left, right) &&
    desktopPortPoliciesEqual(left?.portForwarding ?? null, right?.portForwarding ?? null)
  );
}

function summarize({ clientThreadId, context, label }: DesktopLocalhostOwner): LocalhostOwnerSummary {
  const { executionInstanceId, primaryAlias, primaryInstanceId, projectFingerprint } = context;
  return { executionInstanceId, primaryInstanceId, primaryAlias, projectFingerprint, label, clientThreadId };
}
