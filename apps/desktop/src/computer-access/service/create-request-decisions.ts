import type { PlatformPowerMonitor } from "../../platform/system.ts";
import type { ComputerAccessApprovalAnswer } from "../computer-access-approval-answer.ts";
import type { ComputerAccessRequest } from "../computer-access-request.ts";
import type { ComputerAccessFiles } from "../files/create-computer-access-files.ts";
import { previewDisplayText } from "../presentation/display-text.ts";
import type { ComputerAccessWindows } from "../windows/create-computer-access-windows.ts";
import type { ComputerAccessNotifications } from "./computer-access-notifications.ts";
import { type createAlwaysAllow, sharesPermission } from "./create-always-allow.ts";
import { createApprovalQueue } from "./create-approval-queue.ts";
import type { BackendCalls, ComputerAccessViewer } from "./create-backend-calls.ts";
import type { RequestRuns } from "./create-request-runs.ts";
import { inspectRequest, type Refusal, reportInspection } from "./inspect-request.ts";
import type { ComputerAccessPendingUpdate } from "./pending-update.ts";
import { isLive, isWaitingForApproval, type RequestHandling } from "./request-handling.ts";
import { type ApprovedBy, previewRequest } from "./request-wording.ts";

export interface RequestDecisionsDeps {
  alwaysAllow: ReturnType<typeof createAlwaysAllow>;
  backend: BackendCalls;
  bounceDock(): void;
  files: Pick<ComputerAccessFiles, "inspect">;
  /** The pairing id of the phone whose approvals count. */
  findPairedPhone(): Promise<string | null>;
  getViewer(): ComputerAccessViewer | null;
  notifications: ComputerAccessNotifications;
  onChange(): void;
  powerMonitor: Pick<PlatformPowerMonitor, "getSystemIdleState">;
  runs: RequestRuns;
  windows: ComputerAccessWindows;
}

type ListedRequests = Pick<ComputerAccessPendingUpdate, "requests" | "unreadableRequestIds">;

const UNREADABLE: Refusal = { reason: "failed", failureReason: "read_failed" };
const LOCK_IDLE_SECONDS = 60;
const TITLE_LENGTH = 80;

export type RequestDecisions = ReturnType<typeof createRequestDecisions>;

/** Finds out for each request whether it may run: by a standing permission, the paired phone or the card. */
export function createRequestDecisions(deps: RequestDecisionsDeps) {
  const { alwaysAllow, backend, bounceDock, files, findPairedPhone, getViewer, notifications, onChange } = deps;
  const { powerMonitor, runs, windows } = deps;
  const handled = new Map<string, RequestHandling>();
  /** Ids of the requests that the service lists as pending. */
  let listed = new Set<string>();
  let refusedUnread = new Set<string>();
  /** Requests whose claim got no answer: it may have reached the service all the same. */
  const unclearClaims = new Set<string>();
  const queue = createApprovalQueue({
    async ask(handling, signal) {
      const { inspection, request } = handling;
      const alwaysAllowConfirmed = await alwaysAllow.isConfirmed(request);
      const email = getViewer()?.email ?? "";
      const answer = await windows.requestApproval({ request, inspection, email, alwaysAllowConfirmed, signal });
      if (answer.action !== "allow_always" || handling.phase !== "window") return answer;
      try {
        // Saved before the next card opens, since the permission may cover that request, too.
        await alwaysAllow.remember(request, answer);
        return answer;
      } catch (error) {
        backend.logEvent("always_allow_failed", { error });
        // Runs the request all the same: the person has allowed it, even if the permission couldn't be saved.
        return { action: "run" };
      }
    },
    isListed: ({ requestId }) => listed.has(requestId),
    onAnswer: (handling, shown, answer) => void guard(handling, () => followAnswer(handling, shown, answer)),
    onChange,
  });

  return {
    countWaiting: queue.countWaiting,
    countPending: () => queue.countWaiting() + (queue.hasOpenCard() ? 1 : 0),

    /** Takes the list of pending requests as the service has it now. */
    follow({ requests, unreadableRequestIds }: ListedRequests): void {
      listed = new Set(requests.map(({ requestId }) => requestId));
      for (const request of requests) {
        const handling = handled.get(request.requestId);
        if (!handling) begin(request);
        else update(handling, request);
      }
      for (const [requestId, handling] of handled) {
        if (listed.has(requestId)) continue;
        if (isWaitingForApproval(handling)) end(handling);
        if (!isLive(handling)) handled.delete(requestId);
      }
      for (const requestId of unreadableRequestIds) {
        if (refusedUnread.has(requestId)) continue;
        void backend.tell("deny", { requestId, ...UNREADABLE });
      }
      refusedUnread = new Set(unreadableRequestIds);
      settleUnclearClaims();
    },

    /** Drops every request that isn't running yet. If it is listed again, it starts over. */
    drop(): void {
      queue.clear();
      for (const [requestId, handling] of handled) {
        if (handling.phase === "running") continue;
        end(handling);
        handled.delete(requestId);
      }
    },

    /** Clears the list, and returns the ids of the requests on it that aren't running. */
    takeListed(): string[] {
      const requestIds = [...listed].filter((requestId) => handled.get(requestId)?.phase !== "running");
      listed = new Set();
      settleUnclearClaims();
      return requestIds;
    },

    followUnlock(): void {
      for (const handling of handled.values()) {
        if (handling.phase === "waiting_phone" && listed.has(handling.request.requestId)) askPerson(handling);
      }
    },
  };

  function begin(request: ComputerAccessRequest): void {
    const nothing = { inspection: null, notice: null, usedPhoneApproval: null };
    const handling: RequestHandling = { phase: "deciding", request, ...nothing };
    handled.set(request.requestId, handling);
    void guard(handling, () => decide(handling));
  }

  function update(handling: RequestHandling, request: ComputerAccessRequest): void {
    // Keeps the payload that was inspected and shown: the service must not replace it.
    const { operation, payload } = handling.request;
    handling.request = { ...request, operation, payload } as ComputerAccessRequest;
    if (request.phoneApprovedAt !== null && isWaitingForApproval(handling)) {
      void guard(handling, () => followPhone(handling));
    }
  }

  /** Runs a step. If it fails, refuses the request, so that the agent isn't left waiting. */
  async function guard(handling: RequestHandling, step: () => Promise<void>): Promise<void> {
    try {
      await step();
    } catch (error) {
      backend.logEvent("update_failed", { error });
      await refuse(handling, UNREADABLE);
    }
  }

  async function decide(handling: RequestHandling): Promise<void> {
    const { request } = handling;
    const { requestId } = request;
    const isAllowed = await alwaysAllow.allows(request);
    if (!isAllowed && isLocked() && !(await findPairedPhone())) return refuse(handling, { reason: "away" });
    if (!isLive(handling)) return;
    // If the service can't be reached, drops the request: the service ends it by itself after some time.
    if (!(await backend.tell("acknowledge", { requestId, needsApproval: !isAllowed }))) return end(handling);
    if (request.operation === "get") {
      const found = await inspectRequest(request, { backend, files });
      if ("reason" in found) return refuse(handling, found);
      if (!isLive(handling)) return;
      handling.inspection = found;
      if (!isAllowed) await reportInspection(requestId, found, backend);
    }
    if (!isLive(handling)) return;
    // Checked again: inspecting a large folder takes a while, and the permission may have changed meanwhile.
    if (await alwaysAllow.allows(handling.request)) {
      if (isLive(handling)) await approve(handling, handling.request, "always_allow");
    } else {
      await seekApproval(handling);
    }
  }

  async function seekApproval(handling: RequestHandling): Promise<void> {
    const phone = await findPairedPhone();
    // No `await` from here on, or an approval or an unlock could go unnoticed.
    if (!isLive(handling)) return;
    if (!listed.has(handling.request.requestId)) return end(handling);
    if (isApprovedByPhone(handling, phone)) return approve(handling, handling.request, "phone");
    if (!isLocked()) return askPerson(handling);
    if (!phone) return refuse(handling, { reason: "away" });
    handling.phase = "waiting_phone";
    onChange();
  }

  async function followPhone(handling: RequestHandling): Promise<void> {
    const phone = await findPairedPhone();
    // Another approval may have come first.
    if (!isWaitingForApproval(handling) || !isApprovedByPhone(handling, phone)) return;
    await approve(handling, handling.request, "phone");
  }

  /** Each approval counts once: after a claim, the service may ask for a new one. */
  function isApprovedByPhone({ request, usedPhoneApproval }: RequestHandling, phone: string | null): boolean {
    const { phoneApprovedAt, phoneApprovedPairingId, requestId } = request;
    if (phoneApprovedAt === null || phoneApprovedAt === usedPhoneApproval) return false;
    if (phone !== null && phone === phoneApprovedPairingId) return true;
    backend.logEvent("phone_approval_ignored", { request_id: requestId });
    return false;
  }

  function askPerson(handling: RequestHandling): void {
    const { request } = handling;
    const verb = request.operation === "run" ? "run" : "copy";
    handling.notice = notifications.show({
      title: previewDisplayText(request.display.threadTitle, TITLE_LENGTH),
      body: `Wants to ${verb}: ${previewRequest(request)}`,
      onClick: windows.showApproval,
    });
    bounceDock();
    queue.add(handling);
  }

  async function followAnswer(
    handling: RequestHandling,
    shown: ComputerAccessRequest,
    answer: ComputerAccessApprovalAnswer,
  ): Promise<void> {
    switch (answer.action) {
      case "run":
      case "copy":
        return approve(handling, shown, "click");
      case "allow_always":
        return allowFromNowOn(handling, shown, answer.scope);
      case "turn_off_forgebay":
        await refuse(handling, { reason: "denied" });
        await backend.tell("setSetting", { scope: "forgebay", id: shown.sourceInstanceId, choice: "off" });
        return;
      case "failed":
        return refuse(handling, UNREADABLE);
      default:
        return refuse(handling, { reason: "denied" });
    }
  }

  /** Also approves the waiting requests that the new permission covers. */
  function allowFromNowOn(
    handling: RequestHandling,
    shown: ComputerAccessRequest,
    scope: "forgebay" | "project",
  ): Promise<void> {
    const ended = approve(handling, shown, "click");
    for (const other of handled.values()) {
      if (!isWaitingForApproval(other) || !sharesPermission(scope, shown, other.request)) continue;
      void guard(other, () => approve(other, other.request, "always_allow"));
    }
    return ended;
  }

  /** The first approval takes the request before any `await`, so that a second one can't run it again. */
  async function approve(
    handling: RequestHandling,
    request: ComputerAccessRequest,
    approvedBy: ApprovedBy,
  ): Promise<void> {
    const { requestId } = request;
    leaveQueue(handling);
    handling.phase = "approved";
    const wasUnclear = unclearClaims.delete(requestId);
    if (approvedBy === "phone") handling.usedPhoneApproval = request.phoneApprovedAt;
    const outcome = await runs.execute(handling, request, approvedBy);
    if (outcome === "needs_approval") return seekApproval(handling);
    if (outcome === "unclear") {
      unclearClaims.add(requestId);
      settleUnclearClaims();
      return seekApproval(handling);
    }
    end(handling);
    // This refusal shows that the earlier claim did reach the service: the agent still waits for its result.
    if (outcome === "refused" && wasUnclear) await runs.complete(requestId);
  }

  /**
   * A claim whose answer got lost may have reached the service all the same. Once the request is no longer listed,
   * reports it as stopped, since nobody would run it.
   */
  function settleUnclearClaims(): void {
    for (const requestId of unclearClaims) {
      if (listed.has(requestId)) continue;
      unclearClaims.delete(requestId);
      void runs.complete(requestId);
    }
  }

  async function refuse(handling: RequestHandling, refusal: Refusal): Promise<void> {
    if (!isLive(handling)) return;
    end(handling);
    await backend.tell("deny", { requestId: handling.request.requestId, ...refusal });
  }

  function end(handling: RequestHandling): void {
    leaveQueue(handling);
    handling.phase = "done";
  }

  function leaveQueue(handling: RequestHandling): void {
    queue.close(handling);
    handling.notice?.close();
    handling.notice = null;
  }

  function isLocked(): boolean {
    return powerMonitor.getSystemIdleState(LOCK_IDLE_SECONDS) === "locked";
  }
}
