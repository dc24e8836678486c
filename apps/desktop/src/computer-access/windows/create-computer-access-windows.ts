import type { PlatformWindow } from "../../platform/windows.ts";
import type { ComputerAccessApprovalAnswer } from "../computer-access-approval-answer.ts";
import type { CopyableItem } from "../computer-access-copy-inspection.ts";
import type { ComputerAccessRequest } from "../computer-access-request.ts";
import { describeApprovalChoices, readApprovalAnswer } from "../pages/approval-choices.ts";
import { approvalTitle, buildApprovalDocument, describeQueue } from "../pages/build-approval-document.ts";
import {
  buildEnableDocument,
  buildPhonePairingDocument,
  buildResumeDocument,
} from "../pages/confirmation-documents.ts";
import { createWindowOpener, type PageWindow, type WindowOpenerDeps } from "./open-window.ts";

export interface ApprovalInput {
  request: ComputerAccessRequest;
  /** What is at the path that a "get" request names. */
  inspection?: CopyableItem | null;
  email: string;
  /** Whether the person has confirmed the service's "always" setting at this computer. */
  alwaysAllowConfirmed?: boolean;
  signal?: AbortSignal | undefined;
}

/** Every question that computer access asks the person at this computer. Whatever isn't a clear yes is a no. */
export interface ComputerAccessWindows {
  confirmEnable(input: { email: string; computerName: string; signal?: AbortSignal }): Promise<boolean>;
  confirmResume(): Promise<boolean>;
  confirmPhonePairing(input: {
    email: string;
    computerName: string;
    phoneName: string;
    code: string;
    signal?: AbortSignal;
  }): Promise<boolean>;
  /** Opens the approval card. Only one may be open at a time. */
  requestApproval(input: ApprovalInput): Promise<ComputerAccessApprovalAnswer>;
  /** Brings the client forward, and with it the card. */
  showApproval(): void;
  /** How many requests wait behind the card. */
  setQueuedCount(count: number): void;
}

export interface ComputerAccessWindowsDeps
  extends Pick<WindowOpenerDeps, "app" | "BrowserWindow">,
    Partial<Omit<WindowOpenerDeps, "app" | "BrowserWindow">> {
  showParentWindow?(): void;
  formatTime?(time: number): string;
}

export function createComputerAccessWindows({
  app,
  BrowserWindow,
  formatTime = formatTimeOfDay,
  getParentWindow = () => null,
  isDark = () => false,
  log = () => {},
  showParentWindow = () => {},
}: ComputerAccessWindowsDeps): ComputerAccessWindows {
  const openWindow = createWindowOpener({ app, BrowserWindow, getParentWindow, isDark, log });
  let approvalWindow: PlatformWindow | null = null;
  let queuedCount = 0;

  return {
    confirmEnable: ({ computerName, email, signal }) =>
      confirm({
        title: "Turn on computer access?",
        document: buildEnableDocument({ email, computerName }),
        signal,
      }),
    confirmResume: () => confirm({ title: "Resume computer access?", document: buildResumeDocument() }),
    confirmPhonePairing: ({ signal, ...pairing }) =>
      confirm({
        title: "Pair a phone?",
        document: buildPhonePairingDocument(pairing),
        signal,
        // Leaves the focus where it is: the question comes from the phone, while the person may be typing here.
        focus: false,
      }),
    async requestApproval({ alwaysAllowConfirmed = false, email, inspection = null, request, signal }) {
      const choices = describeApprovalChoices({ request, alwaysAllowConfirmed });
      const answer = openWindow({
        title: approvalTitle(request),
        document: buildApprovalDocument({ request, inspection, email, queuedCount, choices, formatTime }),
        signal,
        focus: false,
        card: true,
        onLoaded(window) {
          approvalWindow = window;
          showQueuedCount();
        },
      });
      try {
        return readApprovalAnswer(await answer, choices);
      } catch {
        return { action: "failed" };
      } finally {
        approvalWindow = null;
      }
    },
    showApproval() {
      showParentWindow();
      if (!approvalWindow || approvalWindow.isDestroyed()) return;
      approvalWindow.show();
      runInCard("armButtons()");
    },
    setQueuedCount(count) {
      queuedCount = count;
      showQueuedCount();
    },
  };

  async function confirm(page: Omit<PageWindow, "focus"> & { focus?: boolean }): Promise<boolean> {
    const answer = await openWindow({ focus: true, ...page }).catch(() => null);
    return (answer as { action?: unknown } | null)?.action === "confirm";
  }

  function showQueuedCount(): void {
    const text = JSON.stringify(describeQueue(queuedCount));
    runInCard(`for (const queue of document.querySelectorAll(".queue")) queue.textContent = ${text}`);
  }

  /** Runs a script in the card's page. Ignores failures, since the page may close at any moment. */
  function runInCard(script: string): void {
    if (!approvalWindow || approvalWindow.isDestroyed()) return;
    approvalWindow.webContents.executeJavaScript(script).catch(() => {});
  }
}

function formatTimeOfDay(time: number): string {
  return new Intl.DateTimeFormat(undefined, { hour: "numeric", minute: "2-digit" }).format(time);
}
