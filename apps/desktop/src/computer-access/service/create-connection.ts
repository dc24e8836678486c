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

/** What is known of the account and of this computer's part in it. */
export interface ComputerAccessSession {
  status: ComputerAccessSettingsState["status"];
  /** The account that the connection is for. */
  viewer: ComputerAccessViewer | null;
  /** The computer that agents turn to in place of this one. */
  movedTo: string | null;
  /** The account's phone, as the service has it. */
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
  /** Everything that turns computer access on or off takes one. */
  turns: Turns;
}

const CONNECT_RETRY_MS = [5_000, 15_000, 30_000, 60_000];

/** Follows what the service has for this computer, for as long as its person wants that. */
export function createConnection(deps: ConnectionDeps) {
  const { allowlist, backend, controlPlane, decisions, onChange, pairing, session, state, turns } = deps;
  /** Whatever belongs to an earlier attempt has no say any more. */
  let attempt = new AbortController();
  let subscription: { unsubscribe(): void } | null = null;
  let failedAttempts = 0;
  let retryTimer: NodeJS.Timeout | undefined;
  const checkedForInterrupted = new Set<string>();
  /** Agents wait for a computer until the service knows that it is paused. */
  let isPauseKnown = false;
  /** Ends that wait for their turn. Whatever was asked for before them has no say any more. */
  let pendingEnds = 0;
  let isClosed = false;
  return {
    /** In a turn. */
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
    /** For good. */
    close(): void {
      isClosed = true;
      disconnect();
    },
  };

  /** Takes effect at once. What runs goes on, everything else that was on its way is dropped. */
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
    // What an earlier run left unfinished still has someone waiting for it.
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
      // Leaves before any claim of this run.
      void backend.tell("endInterrupted");
    }
    if (paused) {
      onChange();
      return reportPause(signal);
    }

    session.status = "on";
    isPauseKnown = false;
    // The service may not have heard of it while this computer was offline.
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

  /** Agents turn to another computer, or to none: nothing that was allowed here holds any longer. */
  async function leave(activeComputerName: string): Promise<void> {
    disconnect();
    const { signal } = attempt;
    session.movedTo = activeComputerName || null;
    setStatus(activeComputerName ? "moved" : "off");
    await turns.take(async () => {
      // Turned on again meanwhile.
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
