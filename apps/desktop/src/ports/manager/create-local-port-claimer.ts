/*
 * Tries to serve one port of a machine on one localhost port and turns the attempt into either a
 * forward or a placement that explains the conflict. Stable local URLs settle their ports first,
 * then a listener with a lease is opened. If the lease belongs to a stable local URL, its listener
 * is shared instead; if that also yields nothing, the port's lease is read to name the holder. One
 * request covers one local port, so the search over several candidates is left to the caller.
 */
import { randomBytes } from "node:crypto";
import type { ProjectPortForwardingDecision } from "@orvane/port-forwarding/compiled-port-forwarding-policy";
import type { DesktopPortRuntimeContext } from "@orvane/port-forwarding/desktop-port-runtime-context";
import type { ConnectionDrain } from "../claims/create-connection-drain.ts";
import { LOW_PORT_NEEDS_RULE_CODE } from "../claims/create-desktop-localhost-port-listener.ts";
import {
  type LeasedListenerPlace,
  openLeasedListener,
  PORT_LEASE_STALE_AFTER_MS,
} from "../claims/open-leased-listener.ts";
import { LOCAL_PREVIEW_LEASE_OWNER_KEY, SELECTED_PORTS_LEASE_OWNER_KEY } from "../claims/port-lease-owners.ts";
import { createPortLeaseRecord } from "../claims/port-lease-record.ts";
import type { PortTimers } from "../claims/port-timers.ts";
import { readPortLeaseSnapshot } from "../claims/read-port-lease-snapshot.ts";
import { describePortHolder } from "../entries/describe-port-holder.ts";
import { describePortRefusal } from "../entries/describe-port-refusal.ts";
import { createPlacement, type PortForward, type PortPlacement } from "../entries/port-entry.ts";
import type { PlainRoute, PlainRouteAttachment } from "../previews/create-desktop-local-preview-manager.ts";
import { joinMachinePort, type MachineTunnels } from "../tunnel/join-machine-port.ts";
import { isLocalPortNamedByRule } from "./is-local-port-named-by-rule.ts";

export interface LocalPortClaimerDeps extends LeasedListenerPlace, MachineTunnels {
  /** Shares the listener of a stable local URL. */
  attachToLocalPreviewListener(route: PlainRoute): Promise<PlainRouteAttachment | null> | PlainRouteAttachment | null;
  drain: ConnectionDrain;
  timers: PortTimers;
  /** Resolves when stable local URLs have their ports. They have priority. */
  waitForLocalPreviewReady(): Promise<unknown>;
}

export interface LocalPortRequest {
  context: DesktopPortRuntimeContext;
  decision: ProjectPortForwardingDecision;
  /**
   * The candidate to try now, which may differ from both the remote port and the preferred one: a
   * search for remote port 3000 can ask for 3001.
   */
  localPort: number;
  remotePort: number;
}

export type LocalPortOutcome =
  { kind: "forward"; forward: PortForward } | { kind: "conflict"; conflict: PortPlacement };

export type ClaimLocalPort = (request: LocalPortRequest) => Promise<LocalPortOutcome>;

/** Serves a machine's port on one local port, or says who holds the local port. */
export function createLocalPortClaimer({
  attachToLocalPreviewListener,
  checkLocalhostPort,
  drain,
  listenOnLocalhostPort,
  openProxySocket,
  resolveRuntimeDir,
  timers,
  waitForLocalPreviewReady,
}: LocalPortClaimerDeps): ClaimLocalPort {
  // Made once per claimer, so all its leases carry the same id, while the random part keeps two
  // running clients apart.
  const holderInstanceId = `desktop-${randomBytes(8).toString("hex")}`;

  return async function claimLocalPort(request) {
    // A failure here is ignored, so that broken stable local URLs don't block plain forwards. The
    // wait is repeated for each claim, thus also for each candidate of a search.
    await waitForLocalPreviewReady().catch(() => {});
    try {
      const forward = await claim(request);
      // Null is no error: it falls through to the conflict description at the end.
      if (forward) return { kind: "forward", forward };
    } catch (error) {
      // Errors without a refusal text, such as EADDRINUSE, also fall through and are described by
      // who holds the port.
      const refusal = describePortRefusal(error, request.localPort);
      if (refusal) {
        // The placer reads this flag and repeats the placement without a new claim until a rule
        // names the port or a search is approved.
        const needsRule = (error as { code?: unknown }).code === LOW_PORT_NEEDS_RULE_CODE;
        const conflict = createPlacement("conflict", { holderKind: "system", message: refusal, needsRule });
        return { kind: "conflict", conflict };
      }
    }
    return { kind: "conflict", conflict: await describeConflict(request) };
  };

  /** Null if the port's lease is taken, except when this client's stable local URLs have it and share the port. */
  async function claim(request: LocalPortRequest): Promise<PortForward | null> {
    const { context, decision, localPort, remotePort } = request;
    // Set once for all connections: those that come while another machine is being selected must not reach the new one.
    const { computeProvider, executionInstanceId, primaryAlias: alias } = context;
    const target = { alias, computeProvider, executionInstanceId };
    const result = await openLeasedListener({
      checkLocalhostPort,
      createRecord: () => createLeaseRecord(request),
      drain,
      listenOnLocalhostPort,
      namedByRule: isLocalPortNamedByRule(localPort, decision, context.portForwarding),
      onConnection: (localSocket) => void joinMachinePort({ openProxySocket }, { localSocket, remotePort, target }),
      port: localPort,
      resolveRuntimeDir,
      timers,
    });
    if (result.kind === "occupied") {
      return result.snapshot.record?.ownerKey === LOCAL_PREVIEW_LEASE_OWNER_KEY ? share(request) : null;
    }
    const { close, relayed } = result.listener;
    // The placer keeps a relayed forward only while a rule names its local port, so the flag must
    // travel with the forward.
    return { kind: "listener", localPort, relayed, stop: close };
  }

  // Null if no attachment is given; the port is then reported as held by a stable local URL.
  async function share({ context, localPort, remotePort }: LocalPortRequest): Promise<PortForward | null> {
    const { computeProvider, executionInstanceId, primaryAlias: alias } = context;
    const target = { alias, computeProvider, executionInstanceId };
    const attachment = await attachToLocalPreviewListener({ ...target, drain, localPort, remotePort });
    if (!attachment) return null;
    return {
      kind: "shared",
      localPort,
      relayed: false,
      // Gives back only this attachment. A failed release is swallowed, so stopping the forward
      // doesn't reject.
      stop: (drainMs) => attachment.release(drainMs).catch(() => {}),
    };
  }

  async function describeConflict(request: LocalPortRequest): Promise<PortPlacement> {
    const { localPort } = request;
    const place = { localPort, runtimeDir: resolveRuntimeDir(), staleAfterMs: PORT_LEASE_STALE_AFTER_MS };
    // An unreadable lease counts as none, and so does one that isn't active; the holder is then
    // described as another local process.
    const snapshot = await readPortLeaseSnapshot(place).catch(() => null);
    const record = snapshot?.kind === "active" ? snapshot.record : null;
    const holder = describePortHolder(record);
    // Another client may hold the port only for stable addresses. Then plain localhost doesn't reach the machine.
    const leadsHere = record !== null && record.ownerKey !== LOCAL_PREVIEW_LEASE_OWNER_KEY;
    // Equal keys mean the same machine and remote port. The record is built here only for its key.
    if (leadsHere && record.targetKey === createLeaseRecord(request).targetKey) {
      const message = `Already forwarded by ${holder.holderLabel}.`;
      return createPlacement("forwarded_elsewhere_same_target", {
        ...holder,
        message,
        visibleLocalPort: record.localPort,
      });
    }
    const message = `localhost:${localPort} is in use by ${holder.holderLabel}.`;
    // A desktop client as holder gives a policy collision; an fgb tool or an unknown process gives
    // a plain conflict.
    const status = record?.holder === "desktop" ? "local_policy_collision" : "conflict";
    return createPlacement(status, { ...holder, message });
  }

  // Serves both the lease and the comparison above, so both derive the target key from the same
  // fields.
  function createLeaseRecord({ context, localPort, remotePort }: LocalPortRequest) {
    return createPortLeaseRecord({
      alias: context.primaryAlias,
      computeProvider: context.computeProvider,
      holder: "desktop",
      holderInstanceId,
      instanceId: context.executionInstanceId,
      localPort,
      ownerKey: SELECTED_PORTS_LEASE_OWNER_KEY,
      remotePort,
    });
  }
}
