/*
 * Carries agents' requests to the viewer's computer and their outcomes back. A request starts as
 * pending, becomes running when the client claims it with a valid approval, and ends with an
 * outcome. Handlers look it up by the status they need, so a late or repeated call changes nothing
 * and gets ok: false. The requests live on the computer's record, while settings, the paired phone
 * and an open pairing live in the viewer's access record. Pausing, forgetting or moving to another
 * computer ends what is still pending.
 */
import { isFilledText, isRecord, isText } from "@orvane/forgebay-core/read-value";
import {
  type ExpectedRecord,
  isBoolean,
  isCount,
  isOneOf,
  isSha256,
  isSize,
  optional,
  orNull,
} from "../../find-mismatch.ts";
import type { ComputerRequest, PhonePairing } from "../../model/model.ts";
import {
  type BackendFunctions,
  type CallContext,
  type FunctionArguments,
  mutation,
  query,
  requireArguments,
  requireViewer,
} from "../backend-function.ts";
import {
  accessOf,
  endPending,
  findActiveComputer,
  findSetting,
  findSource,
  requireComputer,
} from "./computer-records.ts";

/**
 * Three hours, or 10,800,000 ms.
 */
const TIMED_ALWAYS_MS = 3 * 3_600_000;
const INLINE_OUTPUT_BYTES = 65_536;

const COMPUTER = { computerId: isFilledText };
const REQUEST = { ...COMPUTER, requestId: isFilledText };
const PAIRING = { ...COMPUTER, pairingId: isFilledText };
const NEW_COMPUTER = {
  ...COMPUTER,
  name: isFilledText,
  platform: isOneOf("darwin", "linux"),
  shell: isFilledText,
  appVersion: isText,
};
const INSPECTION = {
  itemKind: isOneOf("file", "folder"),
  sizeBytes: isCount,
  fileCount: isCount,
  cloudOnlyCount: isCount,
  sensitive: isBoolean,
};
const APPROVAL = isOneOf("always_allow", "click", "phone");
const DENIAL = { ...REQUEST, reason: isFilledText, failureReason: optional(isFilledText) };
/**
 * Checks each field by itself. Which combinations are allowed depends on the outcome and the
 * operation, so completeForViewer checks the arguments a second time.
 */
const COMPLETION = {
  ...REQUEST,
  outcome: isOneOf("completed", "failed", "stopped"),
  failureReason: orNull(isFilledText),
  result: orNull(isRecord),
};
const SETTING = {
  scope: isOneOf("forgebay", "project"),
  id: isFilledText,
  choice: isOneOf("always", "always_3h", "ask", "off"),
};

/** The desktop client's calls about its computer, on which agents may run commands and copy files. */
export const computerAccessFunctions: BackendFunctions = {
  "computerAccess:pendingForComputer": query(COMPUTER, (context, { computerId }) => {
    const viewer = requireViewer(context);
    const active = findActiveComputer(context);
    // Null when another computer is the active one. The answer still names that other computer, so
    // the client can say which one it is.
    const computer = active?.computerId === computerId ? active : null;
    // For an inactive computer the comparison is undefined === false, so it gets no requests, and
    // neither does a paused one.
    const pending = computer?.paused === false ? computer.requests.filter(({ status }) => status === "pending") : [];
    const { phone, phonePairing } = accessOf(context, viewer.id);
    return {
      viewerUserId: viewer.id,
      active: computer !== null,
      activeComputerName: active?.name ?? "",
      available: true,
      phone,
      phonePairing,
      requests: pending.flatMap((request) => describeRequest(context, request) ?? []),
    };
  }),

  "computerAccess:registerForViewer": mutation(NEW_COMPUTER, (context, { computerId, name, platform }) => {
    const { id: ownerId } = requireViewer(context);
    const { computers } = context.model;
    const details = { computerId, name, platform };
    // Leaves the viewer with one active computer. Requests pending on the others end as moved,
    // because the client on those machines no longer gets them.
    for (const other of computers) {
      if (other.ownerId !== ownerId || other.computerId === computerId) continue;
      other.isActive = false;
      endPending(other.requests, "moved");
    }
    // The owner is part of the match, so the same computer id under another account is a separate
    // record.
    const known = computers.find((each) => each.computerId === computerId && each.ownerId === ownerId);
    const computer = known ?? { ownerId, requests: [], ...details, isActive: true, paused: false };
    // A known computer keeps its list of requests and is only updated. Registering again also
    // makes it active and lifts a pause.
    if (known) Object.assign(known, details, { isActive: true, paused: false });
    else computers.push(computer);
    return { ok: true };
  }),

  "computerAccess:forgetForViewer": mutation(COMPUTER, (context, args) => {
    const computer = requireComputer(context, args);
    // The record and its past requests stay, so registering the computer later brings the same
    // record back.
    computer.isActive = false;
    endPending(computer.requests, "turned_off");
    return { ok: true };
  }),

  "computerAccess:setPausedForViewer": mutation({ ...COMPUTER, paused: isBoolean }, (context, args) => {
    const computer = requireComputer(context, args);
    computer.paused = args.paused;
    // Lifting the pause revives nothing: requests that ended here have to be asked anew.
    if (computer.paused) endPending(computer.requests, "paused");
    return { ok: true };
  }),

  "computerAccess:acknowledgeForViewer": mutation({ ...REQUEST, needsApproval: isBoolean }, (context, args) => {
    const request = findRequest(context, args, "pending");
    // A request that was claimed or ended in the meantime is left alone, and the client learns
    // this from ok: false.
    if (request) request.needsApproval = args.needsApproval;
    return { ok: request !== undefined };
  }),

  "computerAccess:reportCopyInspectionForViewer": mutation({ ...REQUEST, inspection: INSPECTION }, (context, args) => {
    const request = findRequest(context, args, "pending");
    if (request) request.inspection = args.inspection;
    return { ok: request !== undefined };
  }),

  "computerAccess:claimForViewer": mutation({ ...REQUEST, approvedBy: APPROVAL }, (context, args) => {
    const request = findRequest(context, args, "pending");
    if (!request) return { ok: false, code: "ended" };
    // The request stays pending after this refusal, so the client can claim it again once it has
    // an approval.
    if (!isApproved(context, request, args.approvedBy)) return { ok: false, code: "needs_approval" };
    // From here on a lookup for a pending request misses it, so the payload is handed out once.
    request.status = "running";
    return { ok: true, payload: request.payload };
  }),

  "computerAccess:completeForViewer": mutation(COMPLETION, (context, args) => {
    const request = findRequest(context, args, "running");
    if (!request) return { ok: false };
    const { outcome: kind, failureReason: reason, result } = args;
    // Now that the outcome and operation are known, a failure must give a reason and other
    // outcomes must not. A null result passes for "stopped" but not for "completed". A mismatch
    // throws before the request changes, so the client can still complete it.
    requireArguments(args, {
      ...COMPLETION,
      failureReason: kind === "failed" ? isFilledText : null,
      result: result === null ? () => kind !== "completed" : expectResult(context, request),
    });
    Object.assign(request, { status: "ended", outcome: { kind, reason, result } });
    return { ok: true };
  }),

  "computerAccess:denyForViewer": mutation(DENIAL, (context, args) => {
    const request = findRequest(context, args, "pending");
    // Ends this one request with the client's reason, through the same helper that pausing and
    // forgetting use for the whole list.
    if (request) endPending([request], args.reason, args.failureReason);
    return { ok: request !== undefined };
  }),

  "computerAccess:endInterruptedForViewer": mutation(COMPUTER, (context, args) => {
    // Ends what was claimed but never completed. Pending requests are untouched and can still be
    // claimed.
    for (const request of requireComputer(context, args).requests) {
      const outcome = { kind: "interrupted", reason: null, result: null };
      if (request.status === "running") Object.assign(request, { status: "ended", outcome });
    }
    return { ok: true };
  }),

  "computerAccess:outputUploadUrlForViewer": mutation(REQUEST, (context, args) => {
    // Called for its check alone: it throws unless the viewer has such a computer, before an
    // address is made.
    requireComputer(context, args);
    return { uploadUrl: context.createUploadUrl() };
  }),

  "onboxAgentComputerAccess:setForViewer": mutation(SETTING, (context, { choice, id, scope }) => {
    const { settings } = accessOf(context, requireViewer(context).id);
    // Scope and id together form the key, for example "project:prj-tidewatch", so equal ids in the
    // two scopes don't collide.
    const key = `${scope}:${id}`;
    // Asking is the state without an entry, so this choice deletes the key. The three-hour choice
    // is stored as a plain "always" with an end time, and the others have no end.
    if (choice === "ask") delete settings[key];
    else if (choice === "always_3h") settings[key] = { choice: "always", endsAt: context.now + TIMED_ALWAYS_MS };
    else settings[key] = { choice, endsAt: null };
    return { ok: true };
  }),

  "computerAccess:turnOffPhoneApprovalForViewer": mutation(COMPUTER, (context, args) => {
    requireComputer(context, args);
    accessOf(context, requireViewer(context).id).phone = null;
    return { ok: true };
  }),

  "computerAccessPhone:confirmPhonePairingForViewer": mutation(PAIRING, (context, args) => {
    const pairing = takePairing(context, args);
    if (pairing) {
      const { name, pairingId } = pairing;
      // Replaces any phone paired before, since the record has room for one.
      accessOf(context, requireViewer(context).id).phone = { pairingId, name };
    }
    return { ok: pairing !== null };
  }),

  "computerAccessPhone:declinePhonePairingForViewer": mutation(PAIRING, (context, args) => ({
    ok: takePairing(context, args) !== null,
  })),
};

/**
 * Builds what the client shows for a request, joining it with the machine and thread it came from.
 */
function describeRequest(
  context: CallContext,
  { operation, payload, phoneApproval, requestId, threadId }: ComputerRequest,
) {
  const source = findSource(context, threadId);
  // Without a known source there is nothing to show, and the caller drops the request from its
  // list.
  if (!source) return null;
  const { machine, thread } = source;
  return {
    requestId,
    operation,
    payload,
    display: {
      forgebayName: machine.alias,
      projectName: machine.project.name,
      threadTitle: thread.title,
      // "primary" is the project's Template box: here, the machine that works on the main branch.
      sourceRole: machine.project.branch === "main" ? "primary" : "thread",
      destination: operation === "get" ? "~/from-your-computer" : null,
      alwaysAllowAvailable: true,
    },
    setting: { ...findSetting(context, machine), standingAccessAllowed: true },
    projectAnchorId: machine.project.id,
    sourceInstanceId: machine.instanceId,
    clientThreadId: threadId,
    phoneApprovedAt: phoneApproval?.at ?? null,
    phoneApprovedPairingId: phoneApproval?.pairingId ?? null,
  };
}

/** Trusts the client about clicks on the computer itself. The service must have a record of any other approval. */
function isApproved(context: CallContext, request: ComputerRequest, approvedBy: unknown): boolean {
  if (approvedBy === "click") return true;
  // The claim's word isn't enough here: the approval must already have been recorded on the
  // request.
  if (approvedBy === "phone") return request.phoneApproval !== null;
  const source = findSource(context, request.threadId);
  // Looks the setting up at the time of the claim, so a permission withdrawn after the agent asked
  // no longer counts. An unknown source is refused.
  return approvedBy === "always_allow" && source !== null && findSetting(context, source.machine).level === "always";
}

/**
 * Gives the check for a result that isn't null, according to the operation: a function for copied
 * files and a record of expected fields for anything else.
 */
function expectResult(
  context: CallContext,
  { operation }: ComputerRequest,
): ExpectedRecord | ((value: unknown) => boolean) {
  if (operation === "get") {
    const { uploads } = context.model;
    // Besides the field types, the result must name a completed upload with the same hash, so a
    // copy can't count as done before its content has arrived.
    return (value) =>
      isRecord(value) &&
      isFilledText(value.name) &&
      isCount(value.fileCount) &&
      isSize(value.sizeBytes) &&
      isSha256(value.sha256) &&
      uploads.some(
        ({ isComplete, sessionId, sha256 }) => isComplete && sessionId === value.transferId && sha256 === value.sha256,
      );
  }
  // Counts UTF-8 bytes, not characters: 40,000 times "é" is 80,000 bytes and too long. The limit
  // holds for stdout and stderr separately.
  const isOutput = (value: unknown) => typeof value === "string" && Buffer.byteLength(value) <= INLINE_OUTPUT_BYTES;
  return {
    kind: "run",
    exitCode: orNull(isCount),
    signal: orNull(isFilledText),
    stdout: isOutput,
    stderr: isOutput,
    truncated: isBoolean,
    outputBytes: isCount,
    outputStorageId: orNull(isFilledText),
    durationMs: isCount,
  };
}

/**
 * A request in another status looks the same to callers as a missing one, which is what makes
 * repeated claims and completions harmless.
 */
function findRequest(
  context: CallContext,
  args: FunctionArguments,
  status: ComputerRequest["status"],
): ComputerRequest | undefined {
  const { requests } = requireComputer(context, args);
  return requests.find((request) => request.requestId === args.requestId && request.status === status);
}

/**
 * Takes the open pairing out of the access record, so it can be answered once. Confirming and
 * declining both go through here, and confirming then also stores the phone.
 */
function takePairing(context: CallContext, args: FunctionArguments): PhonePairing | null {
  requireComputer(context, args);
  const access = accessOf(context, requireViewer(context).id);
  const pairing = access.phonePairing;
  // With no open pairing the left side is undefined, which never equals the required text. A wrong
  // id returns before the reset, so the open pairing stays.
  if (pairing?.pairingId !== args.pairingId) return null;
  access.phonePairing = null;
  return pairing;
}
