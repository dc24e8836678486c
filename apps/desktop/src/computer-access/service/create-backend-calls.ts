import { asRecord, readText } from "@orvane/forgebay-core/read-value";
import type { ComputerAccessFunctionName } from "../../service-client/computer-access-functions.ts";
import type { DesktopControlPlaneClient } from "../../service-client/control-plane-client.ts";
import { logLine } from "../log-line.ts";
import type { DesktopComputerAccessState } from "../stores/create-desktop-computer-access-state.ts";

/** The signed-in account. */
export interface ComputerAccessViewer {
  userId: string;
  email: string | null;
  /** Whether the account may use computer access. */
  computerAccessAvailable: boolean;
}

/** The calls that `tell` can make, each with the event that it logs if the call fails. */
const FAILURES = {
  acknowledge: "acknowledge_failed",
  claim: "claim_failed",
  complete: "complete_failed",
  confirmPhonePairing: "phone_pairing_failed",
  declinePhonePairing: "phone_pairing_decline_failed",
  deny: "deny_failed",
  endInterrupted: "end_interrupted_failed",
  forget: "forget_failed",
  reportCopyInspection: "report_inspection_failed",
  setPaused: "set_paused_failed",
  setSetting: "set_setting_failed",
  turnOffPhoneApproval: "phone_approval_failed",
} as const satisfies Partial<Record<ComputerAccessFunctionName, string>>;

export interface BackendCallsDeps {
  controlPlane: Pick<DesktopControlPlaneClient, "callComputerAccess">;
  log(message: string): void;
  state: Pick<DesktopComputerAccessState, "get">;
}

export type BackendCalls = ReturnType<typeof createBackendCalls>;

/** The calls that computer access makes to the service, and its log events. */
export function createBackendCalls({ controlPlane, log, state }: BackendCallsDeps) {
  return { call, logEvent, lookUpViewer, tell };

  /** Adds this computer's id to the arguments. */
  async function call(name: ComputerAccessFunctionName, args: object = {}): Promise<unknown> {
    const { computerId } = await state.get();
    return controlPlane.callComputerAccess(name, { computerId, ...args });
  }

  /** For calls whose failure the client can do nothing about: logs it and returns null. */
  async function tell(
    name: keyof typeof FAILURES,
    args: { requestId?: string; [member: string]: unknown } = {},
  ): Promise<{ answer: unknown } | null> {
    try {
      // Leaves out this computer's id: a setting belongs to the account.
      const calling = name === "setSetting" ? controlPlane.callComputerAccess(name, args) : call(name, args);
      return { answer: await calling };
    } catch (error) {
      logEvent(FAILURES[name], { ...(args.requestId && { request_id: args.requestId }), error });
      return null;
    }
  }

  /** Null when nobody is signed in. */
  async function lookUpViewer(): Promise<ComputerAccessViewer | null> {
    const viewer = asRecord(await controlPlane.callComputerAccess("getViewer", {}));
    const userId = readText(viewer?.userId);
    if (!viewer || !userId) return null;
    const computerAccessAvailable = viewer.computerAccessAvailable === true;
    return { userId, email: readText(viewer.email) || null, computerAccessAvailable };
  }

  function logEvent(event: string, fields?: Record<string, unknown>): void {
    log(logLine(`desktop_computer_access_${event}`, fields));
  }
}
