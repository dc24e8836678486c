import type { Computer, PhonePairing } from "../../model/model.ts";
import {
  BackendError,
  type BackendFunctions,
  type CallContext,
  type FunctionArguments,
  mutation,
  query,
  requireViewer,
  textArgument,
} from "../backend-function.ts";

/** Commands and files that agents ask of the user's own computer. */
export const computerAccessFunctions: BackendFunctions = {
  "computerAccess:pendingForComputer": query((context, { computerId }) => {
    const viewer = requireViewer(context);
    const active = context.model.computers.findLast((computer) => computer.ownerId === viewer.id);
    const computer = context.model.computers.find(
      (each) => each.computerId === computerId && each.ownerId === viewer.id,
    );
    return {
      viewerUserId: viewer.id,
      active: active !== undefined && active === computer,
      activeComputerName: active?.name ?? "",
      available: true,
      phone: viewer.phone,
      phonePairing: viewer.phonePairing,
      requests: computer && !computer.paused ? computer.requests : [],
    };
  }),

  "computerAccess:registerForViewer": mutation((context, args) => {
    const viewer = requireViewer(context);
    const computerId = textArgument(args, "computerId");
    const { computers } = context.model;
    const known = computers.findIndex((computer) => computer.computerId === computerId);
    const [previous] = known >= 0 ? computers.splice(known, 1) : [];
    computers.push({
      computerId,
      ownerId: viewer.id,
      name: textArgument(args, "name"),
      platform: textArgument(args, "platform"),
      paused: previous?.paused ?? false,
      requests: previous?.ownerId === viewer.id ? previous.requests : [],
    });
    return { ok: true };
  }),

  "computerAccess:forgetForViewer": mutation((context, args) => {
    const computer = requireComputer(context, args);
    context.model.computers.splice(context.model.computers.indexOf(computer), 1);
    return { ok: true };
  }),

  "computerAccess:setPausedForViewer": mutation((context, args) => {
    requireComputer(context, args).paused = args.paused === true;
    return { ok: true };
  }),

  "computerAccess:acknowledgeForViewer": mutation(noteOnRequest),
  "computerAccess:reportCopyInspectionForViewer": mutation(noteOnRequest),
  "computerAccess:claimForViewer": mutation(noteOnRequest),
  "computerAccess:completeForViewer": mutation(endRequest),
  "computerAccess:denyForViewer": mutation(endRequest),

  "computerAccess:outputUploadUrlForViewer": mutation((context, args) => {
    requireComputer(context, args);
    return { uploadUrl: context.createUploadUrl() };
  }),

  "onboxAgentComputerAccess:setForViewer": mutation((context, args) => {
    const viewer = requireViewer(context);
    viewer.computerAccess[`${textArgument(args, "scope")}:${textArgument(args, "id")}`] = textArgument(args, "choice");
    return { ok: true };
  }),

  "computerAccess:turnOffPhoneApprovalForViewer": mutation((context, args) => {
    requireComputer(context, args);
    requireViewer(context).phone = null;
    return { ok: true };
  }),

  "computerAccessPhone:confirmPhonePairingForViewer": mutation((context, args) => {
    const viewer = requireViewer(context);
    const pairing = takePairing(context, args);
    viewer.phone = pairing && { pairingId: pairing.pairingId, name: pairing.name };
    return { ok: pairing !== null };
  }),

  "computerAccessPhone:declinePhonePairingForViewer": mutation((context, args) => ({
    ok: takePairing(context, args) !== null,
  })),

  "computerAccess:endInterruptedForViewer": mutation((context, args) => {
    const computer = requireComputer(context, args);
    computer.requests = computer.requests.filter((request) => request.approvedBy === undefined);
    return { ok: true };
  }),
};

/** Keeps what the computer reported beside the request. */
function noteOnRequest(context: CallContext, args: FunctionArguments): unknown {
  const request = requireComputer(context, args).requests.find(({ requestId }) => requestId === args.requestId);
  if (!request) return { ok: false };
  const { computerId: _, requestId: __, ...report } = args;
  Object.assign(request, report);
  return { ok: true };
}

function takePairing(context: CallContext, args: FunctionArguments): PhonePairing | null {
  requireComputer(context, args);
  const viewer = requireViewer(context);
  const pairing = viewer.phonePairing;
  if (pairing?.pairingId !== args.pairingId) return null;
  viewer.phonePairing = null;
  return pairing;
}

function endRequest(context: CallContext, args: FunctionArguments): unknown {
  const computer = requireComputer(context, args);
  const before = computer.requests.length;
  computer.requests = computer.requests.filter(({ requestId }) => requestId !== args.requestId);
  return { ok: computer.requests.length < before };
}

function requireComputer(context: CallContext, { computerId }: FunctionArguments): Computer {
  const viewer = requireViewer(context);
  const computer = context.model.computers.find((each) => each.computerId === computerId && each.ownerId === viewer.id);
  if (!computer) throw new BackendError("This computer is not registered.");
  return computer;
}
