import { randomBytes } from "node:crypto";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import {
  compileProjectPortForwardingPolicy,
  lookupProjectPortForwardingPolicy,
} from "@orvane/port-forwarding/compiled-port-forwarding-policy";
import type { McpCallbackHoldRequest, McpCallbackHoldResult } from "../../bridge/contract/forgebay.ts";
import type { PlatformWebContents } from "../../platform/web-contents.ts";
import { LOW_PORT_NEEDS_RULE_CODE } from "../claims/create-desktop-localhost-port-listener.ts";
import { EDITOR_PORT_CODE } from "../claims/create-localhost-port-check.ts";
import { type LeasedListener, type LeasedListenerPlace, openLeasedListener } from "../claims/open-leased-listener.ts";
import { LOCAL_PREVIEW_LEASE_OWNER_KEY, MCP_CALLBACK_LEASE_OWNER_KEY } from "../claims/port-lease-owners.ts";
import { createPortLeaseRecord, isHeldHere, isOwnForward, type PortLeaseRecord } from "../claims/port-lease-record.ts";
import { LOG_TAG } from "../log-tag.ts";
import type { PlainRoute, PlainRouteAttachment } from "../previews/create-desktop-local-preview-manager.ts";
import { joinMachinePort, type MachineTunnels } from "../tunnel/join-machine-port.ts";
import { endWithPage } from "./end-with-page.ts";
import { readMcpCallbackHoldRequest } from "./read-mcp-callback-hold-request.ts";

/** Time for open connections to finish: the browser may still be reading the page that ends the sign-in. */
const RELEASE_DRAIN_MS = 2_000;
/** These mean that the port can't be claimed now. Any other error means that something is broken. */
const UNAVAILABLE_PORT_ERROR_CODES = [
  "EADDRINUSE",
  "EACCES",
  "EADDRNOTAVAIL",
  EDITOR_PORT_CODE,
  LOW_PORT_NEEDS_RULE_CODE,
];
/** If one of these features holds the port, plain localhost may not reach the machine, or only for a short time. */
const UNRELIABLE_OWNER_KEYS = [LOCAL_PREVIEW_LEASE_OWNER_KEY, MCP_CALLBACK_LEASE_OWNER_KEY];

export interface DesktopMcpCallbackHoldsDeps extends MachineTunnels, LeasedListenerPlace {
  /** Shares the port with this client's own stable addresses. Null when they don't use it. */
  attachToLocalPreviewListener(route: PlainRoute): Promise<PlainRouteAttachment | null>;
  /**
   * Stops this client's own forward of that machine's port and runs `bindListener` in its place. False when there is
   * no such forward.
   */
  handOverOrdinaryPort(request: {
    localPort: number;
    executionInstanceId: string;
    remotePort: number;
    bindListener(): Promise<void>;
  }): Promise<boolean>;
  readViewerUserId(): Promise<string | null>;
}

export interface DesktopMcpCallbackHolds {
  hold(request: unknown, owner?: { sender?: PlatformWebContents }): Promise<McpCallbackHoldResult>;
  /** Frees the port. Open connections get 2 seconds to finish. */
  release(holdId: string): Promise<void>;
  releaseAll(): Promise<void>;
}

interface McpCallbackHold extends McpCallbackHoldRequest {
  cancelling: AbortController;
  listener: Pick<LeasedListener, "close"> | null;
  result: Promise<McpCallbackHoldResult>;
  leavePage(): void;
  /** Resolves when the hold has ended. Null until it begins to end. */
  ended: Promise<void> | null;
}

type Claim = { kind: "listening" | "conflict" } | { kind: "occupied"; holder: PortLeaseRecord | null };

/**
 * An agent's sign-in ends when the browser opens an address on localhost. The agent listens there, but on its own
 * machine. A hold forwards exactly that port to that machine, even while localhost has another machine's ports.
 */
export function createDesktopMcpCallbackHolds(deps: DesktopMcpCallbackHoldsDeps): DesktopMcpCallbackHolds {
  const holderInstanceId = `desktop-${randomBytes(8).toString("hex")}`;
  /** In the order in which they were made. Each stays until its port is free. */
  const holds = new Set<McpCallbackHold>();

  return {
    async hold(value, { sender } = {}) {
      const request = readMcpCallbackHoldRequest(value);
      const current = [...holds].find(({ ended, holdId }) => holdId === request.holdId && !ended);
      if (current) return current.result;

      const earlier = [...holds];
      const hold: McpCallbackHold = {
        ...request,
        cancelling: new AbortController(),
        listener: null,
        result: Promise.resolve({ status: "cancelled" }),
        leavePage: () => {},
        ended: null,
      };
      holds.add(hold);
      if (sender) hold.leavePage = endWithPage(sender, () => void end(hold));
      hold.result = replace(earlier, hold);
      return report(hold);
    },
    release: (holdId) => endEach([...holds].filter((hold) => hold.holdId === holdId)),
    releaseAll: () => endEach([...holds]),
  };

  /** Runs outside of `hold.result`: `end` waits for that promise, so calling `end` within it would deadlock. */
  async function report(hold: McpCallbackHold): Promise<McpCallbackHoldResult> {
    const { callbackPort, context } = hold;
    const fields = { callbackPort, executionInstanceId: context.executionInstanceId };
    try {
      const result = await hold.result;
      if (result.status !== "ready") await end(hold);
      console.info(LOG_TAG, "MCP callback hold", { ...fields, status: result.status });
      return result;
    } catch (error) {
      console.error(LOG_TAG, "MCP callback hold failed", { ...fields, error: errorMessage(error) });
      await end(hold);
      throw error;
    }
  }

  /** The web application has one sign-in at a time, so earlier holds are left over and end first. */
  async function replace(earlier: McpCallbackHold[], hold: McpCallbackHold): Promise<McpCallbackHoldResult> {
    await endEach(earlier);
    const { signal } = hold.cancelling;
    try {
      // A page may still request a hold after its account has signed out.
      const isWanted = !signal.aborted && (await deps.readViewerUserId());
      const result = isWanted ? await establish(hold) : null;
      if (result && !signal.aborted) return result;
    } catch (error) {
      if (!signal.aborted) throw error;
    }
    return { status: "cancelled" };
  }

  async function establish(hold: McpCallbackHold): Promise<McpCallbackHoldResult> {
    const { callbackPort, cancelling, context } = hold;
    const reason = resolvePolicyBlock(hold);
    if (reason) return { status: "forwarding_disabled", reason };

    const { targetKey } = createRecord(hold);
    let claim = await claimPort(hold);
    if (claim.kind === "occupied" && claim.holder?.targetKey === targetKey && isOwnForward(claim.holder)) {
      cancelling.signal.throwIfAborted();
      let handedOver: Claim | null = null;
      await deps.handOverOrdinaryPort({
        localPort: callbackPort,
        executionInstanceId: context.executionInstanceId,
        remotePort: callbackPort,
        bindListener: async () => {
          handedOver = await claimPort(hold);
        },
      });
      // If there was no forward to hand over, tries again: the port may have become free meanwhile.
      claim = handedOver ?? (await claimPort(hold));
    }
    if (claim.kind === "listening") return { status: "ready" };
    const holder = claim.kind === "occupied" ? claim.holder : null;
    // The sign-in also works if another program already forwards the port to the same place.
    const isServed =
      holder?.targetKey === targetKey && !isOwnForward(holder) && !UNRELIABLE_OWNER_KEYS.includes(holder.ownerKey);
    return { status: isServed ? "ready" : "conflict" };
  }

  async function claimPort(hold: McpCallbackHold): Promise<Claim> {
    const { callbackPort, cancelling, context } = hold;
    const { computeProvider, executionInstanceId, primaryAlias: alias } = context;
    const target = { alias, computeProvider, executionInstanceId };
    try {
      const result = await openLeasedListener({
        ...deps,
        // Ignores earlier refusals: the person may have freed the port just now, for this very sign-in.
        checkLocalhostPort: (port) => deps.checkLocalhostPort(port, { isAwaited: true }),
        port: callbackPort,
        createRecord: () => createRecord(hold),
        onConnection: (localSocket) => void joinMachinePort(deps, { localSocket, remotePort: callbackPort, target }),
        signal: cancelling.signal,
      });
      if (result.kind === "listening") {
        // Kept at once, so that the hold's end closes it whatever happens next.
        hold.listener = result.listener;
        return { kind: "listening" };
      }
      const holder = result.snapshot.kind === "active" ? result.snapshot.record : null;
      if (holder && isHeldHere(holder, LOCAL_PREVIEW_LEASE_OWNER_KEY)) {
        const route = { ...target, localPort: callbackPort, remotePort: callbackPort };
        const attachment = await deps.attachToLocalPreviewListener(route);
        if (attachment) {
          hold.listener = { close: attachment.release };
          return { kind: "listening" };
        }
      }
      return { kind: "occupied", holder };
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      if (UNAVAILABLE_PORT_ERROR_CODES.includes(String(code))) return { kind: "conflict" };
      throw error;
    }
  }

  function createRecord({ callbackPort, context }: McpCallbackHoldRequest): PortLeaseRecord {
    return createPortLeaseRecord({
      alias: context.primaryAlias,
      computeProvider: context.computeProvider,
      holder: "desktop",
      holderInstanceId,
      instanceId: context.executionInstanceId,
      localPort: callbackPort,
      ownerKey: MCP_CALLBACK_LEASE_OWNER_KEY,
      remotePort: callbackPort,
    });
  }

  async function endEach(ending: McpCallbackHold[]): Promise<void> {
    for (const hold of ending) await end(hold);
  }

  function end(hold: McpCallbackHold): Promise<void> {
    hold.ended ??= finish(hold);
    return hold.ended;
  }

  async function finish(hold: McpCallbackHold): Promise<void> {
    hold.cancelling.abort();
    hold.leavePage();
    await hold.result.catch(() => {});
    await hold.listener?.close(RELEASE_DRAIN_MS);
    holds.delete(hold);
  }
}

/** Why the project's own rules don't forward the machine's port to the same port of localhost. Null if they do. */
function resolvePolicyBlock({ callbackPort, context }: McpCallbackHoldRequest) {
  const policy = compileProjectPortForwardingPolicy(context.portForwarding);
  const { activation, preferredLocalPort } = lookupProjectPortForwardingPolicy(policy, callbackPort);
  if (activation === "forwarding_disabled") return "disabled";
  if (activation === "excluded") return "excluded";
  return preferredLocalPort === callbackPort ? null : "mapped";
}
