import type { DesktopPortReconcilePlan } from "@orvane/port-forwarding/desktop-port-reconcile-plans";
import type { DesktopPortRuntimeContext } from "@orvane/port-forwarding/desktop-port-runtime-context";
import { buildPortForwardTargetKey } from "../claims/port-lease-record.ts";
import { describePortHolder } from "../entries/describe-port-holder.ts";
import { createPlacement, isAlternateOfferable, type PortEntry, type PortPlacement } from "../entries/port-entry.ts";
import type { ClaimLocalPort } from "./create-local-port-claimer.ts";
import { isLocalPortNamedByRule } from "./is-local-port-named-by-rule.ts";
import { listCandidatePorts } from "./list-candidate-ports.ts";

export type PortPlan = DesktopPortReconcilePlan<PortEntry>;

export interface PortPlacerDeps {
  claimLocalPort: ClaimLocalPort;
  /** Describes the ports and claims none. */
  discoverOnly: boolean;
  isSuppressed(remotePort: number): boolean;
}

/** Finds a local port for each port of a machine that may have one. Calls of `prepare` and `place` must not overlap. */
export function createPortPlacer({ claimLocalPort, discoverOnly, isSuppressed }: PortPlacerDeps) {
  /** Local ports found by searches that the person approved, by target. They outlive the selection of a machine. */
  const pins = new Map<string, number>();

  return {
    place,
    prepare,
    /** Forgets the local port that a search found, so that the next run returns to the one that the policy prefers. */
    unpin(context: DesktopPortRuntimeContext, remotePort: number): void {
      pins.delete(buildTargetKey(context, remotePort));
    },
    unpinAll: () => pins.clear(),
  };

  /**
   * Frees the local port if the entry may not keep it. Prepare all entries before any claims, since one entry may get
   * the port that another entry frees.
   */
  async function prepare(plan: PortPlan, context: DesktopPortRuntimeContext): Promise<void> {
    const { decision, entry } = plan;
    entry.policyDecision = decision;
    entry.approvedAlternateLocalPort = readPin(context, entry);
    const { forward } = entry;
    if (!forward) return;
    const mayKeep =
      !explainAbsence(plan) &&
      forward.localPort === (entry.approvedAlternateLocalPort ?? decision.preferredLocalPort) &&
      (!forward.relayed || isLocalPortNamedByRule(forward.localPort, decision, context.portForwarding));
    if (!mayKeep) await stopForward(entry);
  }

  async function place(plan: PortPlan, context: DesktopPortRuntimeContext): Promise<void> {
    const { entry } = plan;
    await prepare(plan, context);
    const isSearching = entry.alternateApproved;
    entry.placement = explainAbsence(plan) ?? (await findPlace(plan, context, isSearching));
    entry.approvedAlternateLocalPort = readPin(context, entry);
    // An approval given meanwhile is kept for the next run, unless there is no conflict any more.
    if (isSearching || !isAlternateOfferable(entry)) entry.alternateApproved = false;
  }

  /** Why the port gets no local port, or null if it may have one. */
  function explainAbsence({ decision, entry, policyCollisionRemotePort }: PortPlan): PortPlacement | null {
    const { activation, preferredLocalPort, source } = decision;
    if (entry.internal) return createPlacement("internal");
    if (isSuppressed(entry.remotePort)) {
      return createPlacement("forwarding_disabled", { message: "Using a stable local URL." });
    }
    if (activation === "forwarding_disabled") return createPlacement("forwarding_disabled");
    if (activation === "excluded") {
      return createPlacement(source.kind === "rule" ? "excluded_by_rule" : "excluded_by_default");
    }
    const isSettledElsewhere = entry.alternateApproved || entry.approvedAlternateLocalPort !== null;
    if (policyCollisionRemotePort !== null && !isSettledElsewhere) {
      return createPlacement("local_policy_collision", {
        holderKind: "desktop",
        holderLabel: "another forwarded port",
        message: `localhost:${preferredLocalPort} is also preferred by remote port ${policyCollisionRemotePort}.`,
        conflictingRemotePort: policyCollisionRemotePort,
      });
    }
    return discoverOnly ? createPlacement("localhost_kept_elsewhere") : null;
  }

  async function findPlace(
    { decision, entry }: PortPlan,
    context: DesktopPortRuntimeContext,
    isSearching: boolean,
  ): Promise<PortPlacement> {
    const { approvedAlternateLocalPort: pinned, placement, remotePort } = entry;
    const preferred = decision.preferredLocalPort;
    const desired = pinned ?? preferred;
    // Repeats the last refusal: on macOS, a new attempt would start two programs each time.
    if (placement?.needsRule && !isSearching && !isLocalPortNamedByRule(desired!, decision, context.portForwarding)) {
      return placement;
    }
    if (entry.forward) {
      return createForwardedPlacement(entry.forward.localPort, pinned === null ? null : (placement?.message ?? null));
    }

    // The search starts after a pinned port, so only the entry's last placement says who holds the pinned port.
    let obstacle = isSearching && pinned !== null && isAlternateOfferable(entry) ? placement : null;
    for (const localPort of listCandidatePorts({ isSearching, pinned, preferred })) {
      const outcome = await claimLocalPort({ context, decision, localPort, remotePort });
      if (outcome.kind === "forward") {
        entry.forward = outcome.forward;
        if (isSearching) pins.set(buildTargetKey(context, remotePort), localPort);
        const isElsewhere = localPort !== desired && obstacle?.holderLabel;
        const reason = `localhost:${desired} is in use by ${obstacle?.holderLabel}`;
        return createForwardedPlacement(
          localPort,
          isElsewhere ? `Using localhost:${localPort} because ${reason}.` : null,
        );
      }
      const { conflict } = outcome;
      if (!isSearching || conflict.status === "forwarded_elsewhere_same_target") return conflict;
      if (localPort === preferred) obstacle ??= conflict;
    }
    if (obstacle) return obstacle;
    const holder = describePortHolder(null);
    return createPlacement("conflict", {
      ...holder,
      message: `localhost:${desired} is in use by ${holder.holderLabel}.`,
    });
  }

  function readPin(context: DesktopPortRuntimeContext, { remotePort }: PortEntry): number | null {
    return pins.get(buildTargetKey(context, remotePort)) ?? null;
  }
}

export async function stopForward(entry: PortEntry, drainMs = 0): Promise<void> {
  const { forward } = entry;
  if (!forward) return;
  entry.forward = null;
  if (entry.placement) entry.placement = { ...entry.placement, visibleLocalPort: null };
  await forward.stop(drainMs);
}

function createForwardedPlacement(visibleLocalPort: number, message: string | null): PortPlacement {
  return createPlacement("forwarded", { holderKind: "desktop", holderLabel: "desktop", message, visibleLocalPort });
}

function buildTargetKey(
  { computeProvider, executionInstanceId }: DesktopPortRuntimeContext,
  remotePort: number,
): string {
  return buildPortForwardTargetKey({ computeProvider, instanceId: executionInstanceId, remotePort });
}
