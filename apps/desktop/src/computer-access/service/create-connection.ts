import type { Turns } from "@orvane/forgebay-core/create-turns";
import { untilAborted } from "@orvane/forgebay-core/time-limit";
import type { DesktopControlPlaneClient } from "../../service-client/control-plane-client.ts";
import type { ComputerAccessSettingsState } from "../computer-access-settings-state.ts";
import type { DesktopComputerAccessAllowlist } from "../stores/create-desktop-computer-access-allowlist.ts";
import type { DesktopComputerAccessState } from "../stores/create-desktop-computer-access-state.ts";
import type { BackendCalls, ComputerAccessViewer } from "./create-backend-calls.ts";
import type { createPhonePairing } from "./create-phone-pairing.ts";
import type { RequestDecisions } from "./create-request-decisions.ts";
import { type ComputerAccessPendingUpdate, parsePendingUpdate } from "./pending-update.ts";

/** The state of computer access, and the signed-in account. */
export interface ComputerAccessSession {
  status: ComputerAccessSettingsState["status"];
  /** The signed-in account, once it is looked up. Computer access may have been turned on for another account. */
  viewer: ComputerAccessViewer | null;
  /** The computer that agents now use instead of this one. */
  movedTo: string | null;
  /** The account's paired phone, as the service reports it. */
  phone: ComputerAccessPendingUpdate["phone"];
}

export interface ConnectionDeps {
  allowlist: Pick<DesktopComputerAccessAllowlist, "clear">;
  backend: BackendCalls;
  controlPlane: Pick<DesktopControlPlaneClient, "subscribeComputerRequests">;
  decisions: Pick<RequestDecisions, "drop" | "follow">;
  onChange(): void;
  pairing: Pick<ReturnType<typeof createPhonePairing>, "close" | "follow">;
  session: ComputerAccessSession;
  state: Pick<DesktopComputerAccessState, "disable" | "get">;
  /** Runs everything that turns computer access on or off, one step after the other. */
  turns: Turns;
}

const CONNECT_RETRY_MS = [5_000, 15_000, 30_000, 60_000];

/** Follows the service's updates for this computer while computer access is on. */
export function createConnection(deps: ConnectionDeps) {
  const { allowlist, backend, controlPlane, decisions, onChange, pairing, session, state, turns } = deps;
  /** Aborted by every disconnect, so that what is left of an earlier attempt has no effect. */
  let attempt = new AbortController();
  let subscription: { unsubscribe(): void } | null = null;
  let failedAttempts = 0;
  let retryTimer: NodeJS.Timeout | undefined;
  const checkedForInterrupted = new Set<string>();
  /** Whether the service knows of the pause. Until it does, agents wait for this computer. */
  let isPauseKnown = false;
  /** Calls of `end` that wait for their turn. A `connect` that was queued before them does nothing. */
  let pendingEnds = 0;
  let isClosed = false;
  return {
    /** Call it only within a step of `turns`. */
    connect,
    disconnect,
    /** Disconnects at once, and runs the step in its turn. */
    end<Result>(step: () => Promise<Result>): Promise<Result> {
      disconnect();
      pendingEnds++;
      return turns.take(() => {
        pendingEnds--;
        return step();
      });
    },
    /** Disconnects for good. */
    close(): void {
      isClosed = true;
      disconnect();
    },
  };

  /** Takes effect at once. Running requests go on; everything else under way is dropped. */
  function disconnect(): void {
    attempt.abort();
    attempt = new AbortController();
    clearTimeout(retryTimer);
    release();
    subscription?.unsubscribe();
    subscription = null;
  }

  function release(): void {
    decisions.drop();
    pairing.close();
  }

  async function connect(): Promise<void> {
    if (isClosed || pendingEnds > 0) return;
    disconnect();
    const { signal } = attempt;
    const { computerId, enabledUserId, paused } = await state.get();
    if (signal.aborted) return;
    if (!enabledUserId) return setStatus("off");
    if (paused) setStatus("paused");
    // Even a paused computer connects until the service knows of the pause, and has ended the requests that an earlier
    // run left unfinished: agents still wait for those.
    if (paused && session.viewer && isPauseKnown && checkedForInterrupted.has(computerId)) return;

    const viewer = (paused && session.viewer) || (await lookUpViewer(signal));
    if (signal.aborted) return;
    session.viewer = viewer;
    if (!viewer) {
      if (!paused) setStatus("connecting");
      return retryLater();
    }
    if (viewer.userId !== enabledUserId) return setStatus(paused ? "paused" : "account_mismatch");
    if (!checkedForInterrupted.has(computerId)) {
      checkedForInterrupted.add(computerId);
      // Sent before this run claims anything, so that it ends only requests of earlier runs.
      void backend.tell("endInterrupted");
    }
    if (paused) {
      onChange();
      return reportPause(signal);
    }

    session.status = "on";
    isPauseKnown = false;
    // Reports that there is no pause: the service may have missed its end while this computer was offline.
    void backend.tell("setPaused", { paused: false });
    await subscribe(computerId, signal);
  }

  async function reportPause(signal: AbortSignal): Promise<void> {
    const report = await untilAborted(backend.tell("setPaused", { paused: true }), signal).catch(() => null);
    if (signal.aborted) return;
    isPauseKnown = report !== null;
    if (isPauseKnown) failedAttempts = 0;
    else retryLater();
  }

  async function subscribe(computerId: string, signal: AbortSignal): Promise<void> {
    const opening = controlPlane.subscribeComputerRequests({
      computerId,
      onUpdate: (value) => signal.aborted || followUpdate(value),
      onError: (error) => backend.logEvent("subscription_failed", { error }),
    });
    opening
      .then((opened) => {
        if (signal.aborted) opened.unsubscribe();
        else subscription = opened;
      })
      .catch(() => {});
    try {
      await untilAborted(opening, signal);
    } catch (error) {
      if (signal.aborted) return;
      setStatus("connecting");
      retryLater();
      throw error;
    }
    failedAttempts = 0;
    onChange();
  }

  async function lookUpViewer(signal: AbortSignal): Promise<ComputerAccessViewer | null> {
    try {
      return await untilAborted(backend.lookUpViewer(), signal);
    } catch (error) {
      if (!signal.aborted) backend.logEvent("connect_failed", { attempt: failedAttempts + 1, error });
      return null;
    }
  }

  function retryLater(): void {
    const delayMs = CONNECT_RETRY_MS[Math.min(failedAttempts++, CONNECT_RETRY_MS.length - 1)];
    retryTimer = setTimeout(() => {
      turns.take(connect).catch((error: unknown) => backend.logEvent("connect_failed", { error }));
    }, delayMs);
  }

  function followUpdate(value: unknown): void {
    const update = parsePendingUpdate(value);
    const { viewer } = session;
    if (!update || !viewer) return;
    if (update.viewerUserId !== viewer.userId) {
      release();
      setStatus("account_mismatch");
    } else if (!update.active) {
      leave(update.activeComputerName).catch((error: unknown) => backend.logEvent("update_failed", { error }));
    } else if (!update.available) {
      release();
      setStatus("not_available");
    } else {
      session.status = "on";
      session.phone = update.phone;
      pairing.follow(update.phonePairing, update.activeComputerName);
      decisions.follow(update);
      onChange();
    }
  }

  /** Agents now use another computer, or none: nothing that was allowed here is valid any longer. */
  async function leave(activeComputerName: string): Promise<void> {
    disconnect();
    const { signal } = attempt;
    session.movedTo = activeComputerName || null;
    setStatus(activeComputerName ? "moved" : "off");
    await turns.take(async () => {
      // Changes nothing if computer access has been turned on again meanwhile.
      if (signal.aborted) return;
      await allowlist.clear();
      if (!activeComputerName) await state.disable();
    });
  }

  function setStatus(status: ComputerAccessSession["status"]): void {
    session.status = status;
    onChange();
  }
}
