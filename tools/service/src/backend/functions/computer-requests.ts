/*
 * Lets a person at the workbench act as an agent that asks for computer access and as the phone
 * that approves it. Asking looks up the thread's machine, the viewer's active computer and the
 * setting in force, then stores a pending request on that computer. Cancelling and approving find
 * the request again by its id and need it to be still pending. Phone pairing lives apart from the
 * requests, in the viewer's access record, and describeComputerAccess reads both back for display.
 */
import { randomInt, randomUUID } from "node:crypto";
import { isFilledText, isText, readText } from "@orvane/forgebay-core/read-value";
import { isOneOf, optional, type ValueOf } from "../../find-mismatch.ts";
import type { Account, Computer, ComputerRequest } from "../../model/model.ts";
import {
  BackendError,
  type BackendFunctions,
  type CallContext,
  type FunctionArguments,
  mutation,
  requireViewer,
} from "../backend-function.ts";
import {
  accessOf,
  endPending,
  findActiveComputer,
  findOwnSetting,
  findSetting,
  findSource,
} from "./computer-records.ts";

const KEPT_REQUESTS = 20;
const PAIRING_TIMEOUT_MS = 2 * 60_000;

const REQUEST = { requestId: isFilledText };
/** The fields of the form with which a person sends a request in an agent's name. */
const QUESTION = {
  threadId: isFilledText,
  operation: isOneOf("get", "run"),
  text: isFilledText,
  folder: optional(isText),
  timeoutSeconds: optional(isText),
  reason: optional(isText),
};

/** The agents' and the phone's part in computer access. In this service, a person plays both at the workbench. */
export const computerRequestFunctions: BackendFunctions = {
  "workbench:askComputer": mutation(QUESTION, (context, args) => {
    const source = findSource(context, args.threadId);
    if (!source) throw new BackendError("This thread no longer exists.");
    const computer = requireReadyComputer(context);
    // Only "off" stops a request here. Any other level, such as the default "ask", lets it be
    // stored as pending.
    if (findSetting(context, source.machine).level === "off") {
      throw new BackendError(`Computer access is turned off for ${source.machine.alias}.`);
    }
    const request: ComputerRequest = {
      requestId: `ask_${randomUUID().slice(0, 8)}`,
      threadId: source.thread.id,
      ...readPayload(args),
      askedAt: context.now,
      status: "pending",
      needsApproval: null,
      inspection: null,
      phoneApproval: null,
      outcome: null,
    };
    // The list keeps the newest 20 requests. A 21st pushes out the oldest, whatever its status,
    // and that id can then no longer be cancelled or approved.
    computer.requests = [...computer.requests, request].slice(-KEPT_REQUESTS);
    return { requestId: request.requestId };
  }),

  "workbench:cancelComputerRequest": mutation(REQUEST, (context, args) => {
    endPending([requirePending(context, args)], "cancelled");
    return null;
  }),

  "workbench:pairPhone": mutation({}, (context) => {
    requireReadyComputer(context);
    // A new pairing replaces one that is still open, while a phone already paired stays. randomInt
    // excludes its upper bound, so the code runs from 100 to 999.
    accessOf(context, requireViewer(context).id).phonePairing = {
      pairingId: randomUUID(),
      name: "Practice phone",
      code: String(randomInt(100, 1000)),
      expiresAt: context.now + PAIRING_TIMEOUT_MS,
    };
    return null;
  }),

  "workbench:unpairPhone": mutation({}, (context) => {
    Object.assign(accessOf(context, requireViewer(context).id), { phone: null, phonePairing: null });
    return null;
  }),

  "workbench:approveOnPhone": mutation(REQUEST, (context, args) => {
    const { phone } = accessOf(context, requireViewer(context).id);
    if (!phone) throw new BackendError("No phone is paired.");
    // This only records the approval and the pairing it came from. The request stays pending.
    requirePending(context, args).phoneApproval = { at: context.now, pairingId: phone.pairingId };
    return null;
  }),
};

/** What the workbench shows of computer access. */
export function describeComputerAccess(context: CallContext, { id }: Account) {
  // Requests come from all of the account's computers, not just the active one. flatMap builds a
  // new array, so sorting it newest first leaves the stored order alone.
  const computers = context.model.computers.filter(({ ownerId }) => ownerId === id);
  const { phone, phonePairing } = accessOf(context, id);
  return {
    computer: computers.find(({ isActive }) => isActive)?.name ?? null,
    requests: computers.flatMap(({ requests }) => requests).sort((one, other) => other.askedAt - one.askedAt),
    phone: phone?.name ?? null,
    pairingCode: phonePairing && phonePairing.expiresAt > context.now ? phonePairing.code : null,
    settings: describeSettings(context, id),
  };
}

function describeSettings(context: CallContext, accountId: string) {
  const machines = context.model.machines.filter(({ ownerId }) => ownerId === accountId);
  // Keyed by project id, so machines that share a project give it a single row.
  const projects = new Map(machines.map(({ project }) => [project.id, project]));
  const choiceOf = (scope: string, id: string) => findOwnSetting(context, scope, id)?.choice;
  return [
    ...[...projects.values()].map(({ id, name }) => {
      return { scope: "project", id, name, choice: choiceOf("project", id) ?? "ask" } as const;
    }),
    ...machines.flatMap(({ alias, instanceId }) => {
      // A machine gets a row only while a setting of its own is in force. A project is listed even
      // without one, as "ask".
      const choice = choiceOf("forgebay", instanceId);
      return choice ? ([{ scope: "forgebay", id: instanceId, name: alias, choice }] as const) : [];
    }),
  ];
}

function requireReadyComputer(context: CallContext): Computer {
  const computer = findActiveComputer(context);
  if (!computer) throw new BackendError("Computer access isn't turned on anywhere.");
  if (computer.paused) throw new BackendError(`Computer access is paused on ${computer.name}.`);
  return computer;
}

/**
 * Searches the active computer only, paused or not. An unknown id, an ended request and the lack
 * of an active computer all end in the same error.
 */
function requirePending(context: CallContext, { requestId }: FunctionArguments): ComputerRequest {
  const request = findActiveComputer(context)?.requests.find((each) => each.requestId === requestId);
  if (request?.status !== "pending") throw new BackendError("This request has ended.");
  return request;
}

/** Reads the form. A command isn't checked, as agents may send any. */
function readPayload(args: ValueOf<typeof QUESTION>): Pick<ComputerRequest, "operation" | "payload"> {
  const reason = readText(args.reason);
  if (args.operation === "get") {
    const within = (folder: string, path: string) => (/^[/~]/.test(path) ? path : `${folder}/${path}`);
    // Folder "src" becomes "~/src", and the text "a.txt" then gives "~/src/a.txt". Paths that
    // start with "/" or "~" stay as they are.
    const folder = within("~", readText(args.folder) || "~");
    return { operation: "get", payload: { path: within(folder, args.text), reason } };
  }
  // "30" gives 30,000 ms. A missing or non-numeric value gives NaN, which like zero falls back to
  // 120,000 ms.
  const timeoutMs = Number(args.timeoutSeconds) * 1_000 || 120_000;
  return { operation: "run", payload: { command: args.text, cwd: readText(args.folder) || null, timeoutMs, reason } };
}
