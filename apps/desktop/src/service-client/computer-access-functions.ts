/*
 * Limits computer access to a fixed list of backend functions. A caller passes a short name to
 * findComputerAccessFunction and gets back the kind and full name to call, or an error if the name
 * isn't listed.
 */
import type { BackendFunctionKind } from "./backend-connection.ts";

/** The only backend functions that computer access can call, by short name. */
export const COMPUTER_ACCESS_FUNCTIONS = Object.freeze({
  register: ["mutation", "computerAccess:registerForViewer"],
  forget: ["mutation", "computerAccess:forgetForViewer"],
  acknowledge: ["mutation", "computerAccess:acknowledgeForViewer"],
  reportCopyInspection: ["mutation", "computerAccess:reportCopyInspectionForViewer"],
  claim: ["mutation", "computerAccess:claimForViewer"],
  complete: ["mutation", "computerAccess:completeForViewer"],
  endInterrupted: ["mutation", "computerAccess:endInterruptedForViewer"],
  deny: ["mutation", "computerAccess:denyForViewer"],
  setPaused: ["mutation", "computerAccess:setPausedForViewer"],
  turnOffPhoneApproval: ["mutation", "computerAccess:turnOffPhoneApprovalForViewer"],
  confirmPhonePairing: ["mutation", "computerAccessPhone:confirmPhonePairingForViewer"],
  declinePhonePairing: ["mutation", "computerAccessPhone:declinePhonePairingForViewer"],
  outputUploadUrl: ["mutation", "computerAccess:outputUploadUrlForViewer"],
  setSetting: ["mutation", "onboxAgentComputerAccess:setForViewer"],
  createTransferUploadSession: ["action", "desktopObjectTransfersNode:createUploadSessionForViewer"],
  completeTransferUpload: ["action", "desktopObjectTransfersNode:completeUploadForViewer"],
  failTransfer: ["action", "desktopObjectTransfersNode:failTransferForViewer"],
  getViewer: ["query", "hello:getViewer"],
} as const satisfies Record<string, readonly [BackendFunctionKind, string]>);

/**
 * Derived from the table, so adding or removing an entry there changes the accepted names here
 * too.
 */
export type ComputerAccessFunctionName = keyof typeof COMPUTER_ACCESS_FUNCTIONS;

/**
 * Takes any text, not just a ComputerAccessFunctionName, so a name that is known only at run time
 * can be checked here.
 */
export function findComputerAccessFunction(name: string): readonly [BackendFunctionKind, string] {
  // Asks for an own member because plain indexing would also find inherited ones: "toString" would
  // return a function instead of a kind and name. The check also makes the cast below hold.
  if (!Object.hasOwn(COMPUTER_ACCESS_FUNCTIONS, name)) throw new Error(`Unknown computer access function: ${name}`);
  return COMPUTER_ACCESS_FUNCTIONS[name as ComputerAccessFunctionName];
}
