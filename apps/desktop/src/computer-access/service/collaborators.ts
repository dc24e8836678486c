import type { ApprovalAnswer } from "../approval-answer.ts";
import type { CopyableItem } from "../computer-access-copy-inspection.ts";
import type { ComputerAccessRequest } from "../computer-access-request.ts";

/** The client's own windows, where alone anything is allowed. They close when their signal fires. */
export interface ComputerAccessWindows {
  confirmEnable(question: { email: string; computerName: string }): Promise<boolean>;
  confirmResume(): Promise<boolean>;
  confirmPhonePairing(question: {
    email: string;
    computerName: string;
    phoneName: string;
    code: string;
    signal: AbortSignal;
  }): Promise<boolean>;
  requestApproval(question: {
    request: ComputerAccessRequest;
    inspection: CopyableItem | null;
    email: string;
    /** Whether the person has already confirmed here what the service's settings say. */
    alwaysAllowConfirmed: boolean;
    signal: AbortSignal;
  }): Promise<ApprovalAnswer>;
  /** How many requests wait behind the card. */
  setQueuedCount(count: number): void;
  /** Brings the client forward with the card. */
  showApproval(): void;
}

export interface ComputerAccessNotifications {
  show(notification: {
    title: string;
    body: string;
    stopLabel?: string;
    onStop?(): void;
    onClick?(): void;
  }): ShownNotification;
}

export interface ShownNotification {
  close(): void;
}
