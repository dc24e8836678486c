/*
 * Takes one approved request from the claim at the service to the report of its result. `execute`
 * claims the request, compares the claimed payload with the approved one, has the command or copy
 * performed, and sends the outcome with `complete`. The claim must come first, because its answer
 * carries the payload to compare. While the work goes on, `running` holds the callback that stops
 * it.
 */
import { asRecord, readText } from "@orvane/forgebay-core/read-value";
import type { CopyableItem } from "../computer-access-copy-inspection.ts";
import type { ComputerAccessRequest, RunRequest } from "../computer-access-request.ts";
import type { ComputerAccessRunResult } from "../executor/computer-access-run.ts";
import type { ComputerAccessExecutor } from "../executor/create-computer-access-executor.ts";
import type { ComputerAccessCopyResult } from "../files/computer-access-copy.ts";
import type { ComputerAccessFiles } from "../files/create-computer-access-files.ts";
import type { ComputerAccessNotifications } from "./computer-access-notifications.ts";
import type { BackendCalls } from "./create-backend-calls.ts";
import type { createRunningRequests } from "./create-running-requests.ts";
import { isLive, type RequestHandling } from "./request-handling.ts";
import { type ApprovedBy, describeEnd } from "./request-wording.ts";
import { type FetchImpl, uploadOutput } from "./upload-output.ts";

export interface RequestRunsDeps {
  backend: BackendCalls;
  executor: ComputerAccessExecutor;
  fetchImpl: FetchImpl;
  files: Pick<ComputerAccessFiles, "copy">;
  notifications: ComputerAccessNotifications;
  openThread(request: ComputerAccessRequest): void;
  running: ReturnType<typeof createRunningRequests>;
}

/** What the agent is told. */
interface Completion {
  outcome: "completed" | "failed" | "stopped";
  result: ComputerAccessCopyResult | ComputerAccessRunResult | null;
  failureReason: string | null;
}

const STOPPED: Completion = { outcome: "stopped", result: null, failureReason: null };

export type RequestRuns = ReturnType<typeof createRequestRuns>;

/** Runs each approved request once, and tells the agent how it ended, even if it failed. */
export function createRequestRuns(deps: RequestRunsDeps) {
  const { backend, executor, fetchImpl, files, notifications, openThread, running } = deps;
  // Ids are added but never removed, so a request that the service lists again later stays blocked
  // for as long as this object is in use.
  const claimed = new Set<string>();
  return { complete, execute };

  /**
   * Runs the request as the person has seen it. Returns "needs_approval" when the service wants a new approval,
   * "refused" when the request has ended, and "unclear" when the claim got no answer but may have reached the service.
   */
  async function execute(
    handling: RequestHandling,
    request: ComputerAccessRequest,
    approvedBy: ApprovedBy,
  ): Promise<"ended" | "needs_approval" | "refused" | "unclear"> {
    const { requestId } = request;
    // A null reply leaves open whether the service took the claim. The id isn't added to `claimed`
    // then, so a later attempt can still run the request.
    const reply = await backend.tell("claim", { requestId, approvedBy });
    if (!reply) {
      if (approvedBy === "click") {
        show(`The connection failed before the request from ${request.display.forgebayName} could run.`);
      }
      return "unclear";
    }
    const claim = asRecord(reply.answer);
    if (claim?.ok !== true) {
      const code = readText(claim?.code);
      backend.logEvent("claim_rejected", { request_id: requestId, code });
      if (code === "needs_approval") return "needs_approval";
      if (approvedBy === "click") {
        show(`The request from ${request.display.forgebayName} ended before it could run.`);
      }
      return "refused";
    }
    // One approval allows one run, even if the service hands a request over twice.
    if (claimed.has(requestId)) return "ended";
    // There is no `await` between the check and this line, so two overlapping claims can't both
    // get past it. It also comes before `isLive`, so a request that was stopped here can't run
    // later.
    claimed.add(requestId);
    if (!isLive(handling)) {
      // Paused or turned off meanwhile. Without a result, the agent would keep waiting.
      await complete(requestId, STOPPED);
      return "ended";
    }

    handling.phase = "running";
    // Compares text, so the order of the keys counts: `{"cwd":null,"command":"ls"}` doesn't match
    // `{"command":"ls","cwd":null}`. A claim without a payload gives undefined, which matches no
    // request either.
    if (JSON.stringify(claim.payload) !== JSON.stringify(request.payload)) {
      backend.logEvent("payload_mismatch", { request_id: requestId });
      await complete(requestId, { outcome: "failed", result: null, failureReason: "payload_mismatch" });
      return "ended";
    }
    const completion = await perform(request, handling.inspection);
    const isTold = await complete(requestId, completion);
    const words = describeEnd(request, completion.outcome, approvedBy);
    // Without an answer to `complete`, the person gets no message about the end, either.
    if (isTold && words) show(words, () => openThread(request));
    return "ended";
  }

  async function complete(requestId: string, completion: Completion = STOPPED): Promise<boolean> {
    // Any answer counts as told; its content isn't checked.
    return (await backend.tell("complete", { requestId, ...completion })) !== null;
  }

  /** Never rejects. */
  async function perform(request: ComputerAccessRequest, inspection: CopyableItem | null): Promise<Completion> {
    try {
      // The `await` is needed: without it, a rejection would bypass the `catch`, and `finally`
      // would take the request off the running list too early. A copy must have its inspection by
      // now.
      return await (request.operation === "run" ? runCommand(request) : copyItem(request, inspection!));
    } catch (error) {
      backend.logEvent("run_failed", { request_id: request.requestId, error });
      const failureReason = request.operation === "run" ? "spawn_failed" : "read_failed";
      return { outcome: "failed", result: null, failureReason };
    } finally {
      // Also reached when `executor.run` throws before `running.begin`; `end` ignores an id that
      // it doesn't know.
      running.end(request.requestId);
    }
  }

  async function runCommand(request: RunRequest): Promise<Completion> {
    const { done, stop } = executor.run(request.payload);
    running.begin(request, stop);
    const run = await done;
    if (run.outcome === "failed") return { outcome: "failed", result: null, failureReason: run.failureReason };
    // The upload is finished before the agent gets the result, and the request counts as running
    // until then. Without a full output, nothing is uploaded.
    const outputStorageId = run.fullOutput && (await keepOutput(request.requestId, run.fullOutput));
    return { outcome: run.outcome, result: run.result && { ...run.result, outputStorageId }, failureReason: null };
  }

  function copyItem(request: ComputerAccessRequest, inspection: CopyableItem): Promise<Completion> {
    const stop = new AbortController();
    // Stopping only aborts the signal. The request ends when `files.copy` settles, and its result
    // becomes the completion.
    running.begin(request, () => stop.abort());
    return files.copy({ inspection, signal: stop.signal });
  }

  /** Null when the upload fails: the agent still gets the beginning of the output. */
  async function keepOutput(requestId: string, output: Buffer): Promise<string | null> {
    try {
      const uploadUrl = readText(asRecord(await backend.call("outputUploadUrl", { requestId }))?.uploadUrl);
      return await uploadOutput(output, { fetchImpl, uploadUrl });
    } catch (error) {
      backend.logEvent("output_upload_failed", { request_id: requestId, error });
      return null;
    }
  }

  function show(body: string, onClick?: () => void): void {
    notifications.show({ title: "Computer access", body, onClick });
  }
}
