/*
 * Lists the requests that agents have made to this computer, each with its state and, once there
 * is one, its result. A pending request also gets buttons that call the service with its id.
 * `describeState` words the progress, and `describeResult` picks a layout by the kind of
 * operation.
 */
import type { ComputerRequest } from "../../model/model.ts";
import { type Child, el } from "../dom.ts";
import { clock } from "../format.ts";
import type { ComputerAccessOverview } from "../state.ts";
import type { ComputerActions } from "./computer-actions.ts";

/** The result that an agent gets. Each kind of request has only some of these members. */
interface Result {
  /**
   * This and the members down to `outputStorageId` are read for a command; those from `name` on
   * are read for a copied file or folder. The cast to `Result` checks nothing, so `describeResult`
   * must look at the operation before it reads any of them.
   */
  exitCode: number | null;
  signal: string | null;
  stdout: string;
  stderr: string;
  outputStorageId: string | null;
  name: string;
  fileCount: number;
  sizeBytes: number;
  sha256: string;
}

/** The latest requests of the account's agents, with their results. */
export function requestList({ phone, requests }: ComputerAccessOverview, actions: ComputerActions): Child {
  if (requests.length === 0) return null;
  return el(
    "section",
    { "aria-label": "Requests" },
    el("h2", {}, "Requests"),
    requests.map((request) =>
      el(
        "article",
        { "data-key": request.requestId },
        el("pre", { class: "asked" }, String(request.payload.command ?? request.payload.path)),
        el("p", {}, el("small", {}, `${clock(request.askedAt, true)} · `), describeState(request)),
        request.status === "pending" &&
          el(
            "p",
            { class: "buttons" },
            phone && answer("Approve on the phone", "approveOnPhone", request, actions),
            answer("Give up", "cancelComputerRequest", request, actions),
          ),
        request.outcome?.result != null && describeResult(request.operation, request.outcome.result as Result),
      ),
    ),
  );
}

function answer(label: string, name: string, { requestId }: ComputerRequest, actions: ComputerActions): Child {
  // `name` is the service's function and also the key that tells a request's two buttons apart.
  return el("button", { onclick: () => actions.service(name, { requestId }), "data-key": name }, label);
}

function describeState({ needsApproval, outcome, status }: ComputerRequest): string {
  // An outcome takes precedence over the status. A missing reason is left out together with its
  // colon, and underscores become spaces: the kind "a_b" with the reason "c_d" reads "a b: c d".
  if (outcome) return [outcome.kind, outcome.reason].filter(Boolean).join(": ").replaceAll("_", " ");
  if (status === "running") return "running";
  // Null differs from false here: null reads as "sent", with nothing yet said about approval,
  // while false reads as "allowed".
  return needsApproval === null ? "sent" : needsApproval ? "waiting for approval" : "allowed";
}

function describeResult(operation: ComputerRequest["operation"], result: Result): Child {
  // Returns here, so whatever is not a "get" is described as a command below.
  if (operation === "get") {
    const { fileCount, name, sha256, sizeBytes } = result;
    return [
      el(
        "p",
        {},
        `${name}: ${fileCount} ${fileCount === 1 ? "file" : "files"}, ${sizeBytes.toLocaleString("en")} bytes`,
      ),
      el("code", {}, sha256),
    ];
  }
  const { exitCode, outputStorageId, signal, stderr, stdout } = result;
  // The signal comes first, since the exit code may be null. Error output follows the standard
  // output in the same block, whatever order they were written in, and the block is left out if
  // both are empty.
  return [
    el("p", {}, signal ? `Ended by ${signal}` : `Exit code ${exitCode}`),
    (stdout || stderr) && el("pre", {}, stdout, stderr && el("span", { class: "failed" }, stderr)),
    outputStorageId && el("small", {}, "The full output is kept."),
  ];
}
