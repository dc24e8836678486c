import { randomUUID } from "node:crypto";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { asRecord, readChoice } from "@orvane/forgebay-core/read-value";
import type { PlatformSession, PlatformSessions, SessionEvents } from "../../platform/session.ts";
import type { PlatformWindow, PlatformWindowClass } from "../../platform/windows.ts";
import { placeQuestion } from "../../question-windows/place-question.ts";
import { createQuestionWindow } from "../../question-windows/question-window.ts";
import { buildApprovalDocument } from "../pages/build-approval-document.ts";
import { buildChooseAccountScript, type PasskeyAccount } from "../pages/build-choose-account-script.ts";
import { buildEnableForwardingDocument } from "../pages/build-enable-forwarding-document.ts";
import { buildEnableForwardingScript } from "../pages/build-enable-forwarding-script.ts";
import { buildWebAuthnScript } from "../pages/build-webauthn-script.ts";
import { askOnPage, PageLoadError } from "./ask-on-page.ts";
import { type DesktopPasskeyPrompt, readPasskeyPrompt } from "./read-passkey-prompt.ts";
import { validateDesktopPasskeyCredential } from "./validate-desktop-passkey-credential.ts";

const PASSKEY_WINDOW_WIDTH = 500;
const PASSKEY_WINDOW_HEIGHT = 320;
const PASSKEY_ENABLE_WINDOW_HEIGHT = 360;
const FAILURE_REASONS = ["cancelled", "failed", "origin_unreachable", "unsupported"] as const;

type FailureReason = (typeof FAILURE_REASONS)[number];

export type DesktopPasskeyExecutionResult =
  { status: "ok"; credentialJson: string } | { status: "failed"; reason: FailureReason };

export interface PasskeyQuestion {
  /** Withdraws the question. */
  signal?: AbortSignal;
}

export interface DesktopPasskeyExecutor {
  /** Has the person make or use a passkey for the site that a machine's prompt names. */
  authenticate(question: PasskeyQuestion & { prompt: unknown }): Promise<DesktopPasskeyExecutionResult>;
  /** Asks whether the machines' sites may use this computer's passkeys. Whatever isn't a clear yes is a no. */
  confirmEnable(question?: PasskeyQuestion): Promise<boolean>;
}

export interface DesktopPasskeyExecutorDeps {
  BrowserWindow: PlatformWindowClass;
  getParentWindow?(): PlatformWindow | null;
  isDark?(): boolean;
  log?(line: string): void;
  session: Pick<PlatformSessions, "fromPartition">;
}

/** The part of passkey forwarding that the person sees. It keeps nothing from one question to the next. */
export function createDesktopPasskeyExecutor({
  BrowserWindow,
  getParentWindow = () => null,
  isDark = () => false,
  log = () => {},
  session,
}: DesktopPasskeyExecutorDeps): DesktopPasskeyExecutor {
  return {
    async authenticate({ prompt: value, signal }) {
      const prompt = readPasskeyPrompt(value);
      if (!prompt) return failure("failed");
      if (signal?.aborted) return failure("cancelled");

      const partition = `passkey-forward-${randomUUID()}`;
      const ownSession = session.fromPartition(partition, { cache: false });
      try {
        servePage(ownSession, addressOf(prompt), buildApprovalDocument(prompt));
        const window = createWindow({ height: PASSKEY_WINDOW_HEIGHT, partition, title: "Remote browser passkey" });
        offerAccounts(ownSession, window);
        return await runCeremony(window, prompt, signal);
      } finally {
        discard(ownSession);
      }
    },

    async confirmEnable({ signal } = {}) {
      if (signal?.aborted) return false;
      const title = "Enable remote browser passkeys?";
      const window = createWindow({ height: PASSKEY_ENABLE_WINDOW_HEIGHT, title });
      const page = buildEnableForwardingDocument();
      const url = `data:text/html;charset=utf-8,${encodeURIComponent(page)}`;
      try {
        const script = buildEnableForwardingScript();
        return (await askOnPage(window, { script, signal, url, whenClosed: false })) === true;
      } catch (error) {
        log(`desktop_passkey_enable_prompt_failed error=${errorMessage(error)}`);
        return false;
      }
    },
  };

  function createWindow({ height, ...options }: { height: number; partition?: string; title: string }): PlatformWindow {
    const main = getParentWindow();
    // Only a visible window can be the parent, since a window is hidden together with its parent.
    const parent = main && !main.isDestroyed() && main.isVisible() && !main.isMinimized() ? main : null;
    const zoomFactor = parent?.webContents.zoomFactor ?? 1;
    const size = { width: Math.round(PASSKEY_WINDOW_WIDTH * zoomFactor), height: Math.round(height * zoomFactor) };
    const { corner, ...room } = placeQuestion(size, parent?.getBounds());
    const window = createQuestionWindow(BrowserWindow, { ...options, ...room, ...corner, dark: isDark(), parent });
    // Zoom belongs to a page's address, so it can only be set after the navigation.
    window.webContents.once("did-navigate", () => {
      window.webContents.zoomFactor = zoomFactor;
    });
    return window;
  }

  async function runCeremony(
    window: PlatformWindow,
    prompt: DesktopPasskeyPrompt,
    signal: AbortSignal | undefined,
  ): Promise<DesktopPasskeyExecutionResult> {
    const { operation, optionsJson } = prompt;
    const origin = JSON.stringify(prompt.origin);
    try {
      const outcome = await askOnPage(window, {
        script: buildWebAuthnScript(operation, optionsJson),
        signal,
        url: addressOf(prompt),
        whenClosed: failure("cancelled"),
      }).then(readExecutionOutcome, (error: unknown) => {
        if (!(error instanceof PageLoadError)) throw error;
        log(`desktop_passkey_origin_load_failed origin=${origin} error=${error.message}`);
        return failure("origin_unreachable");
      });
      if (outcome.status === "ok" && !validateDesktopPasskeyCredential({ ...prompt, ...outcome })) {
        log(`desktop_passkey_validation_failed origin=${origin} operation=${operation}`);
        return failure("failed");
      }
      const reason = outcome.status === "ok" ? "none" : outcome.reason;
      log(`desktop_passkey_result origin=${origin} operation=${operation} status=${outcome.status} reason=${reason}`);
      return outcome;
    } catch (error) {
      log(`desktop_passkey_failed error=${errorMessage(error)}`);
      return failure("failed");
    }
  }
}

/** If a security key holds passkeys of several accounts, lets the person choose one. */
function offerAccounts(session: PlatformSession, window: PlatformWindow): void {
  const offer: (...event: SessionEvents["select-webauthn-account"]) => void = (_event, { accounts }, choose) => {
    chooseAccount(window, accounts).then(choose, () => choose(null));
  };
  session.on("select-webauthn-account", offer);
  window.once("closed", () => session.removeListener("select-webauthn-account", offer));
}

/** The id of the chosen account's passkey; null if the window closes first. */
async function chooseAccount(window: PlatformWindow, accounts: PasskeyAccount[]): Promise<string | null> {
  const [only, ...others] = accounts;
  if (only && others.length === 0) return only.credentialId;
  const closed = new Promise<null>((resolve) => window.once("closed", () => resolve(null)));
  return Promise.race([closed, window.webContents.executeJavaScript(buildChooseAccountScript(accounts), false)]);
}

/** Serves the page at the site's address. The site itself is never contacted: this answers all https requests. */
function servePage({ protocol }: PlatformSession, address: string, page: string): void {
  const headers = { "cache-control": "no-store", "content-type": "text/html; charset=utf-8" };
  protocol.handle("https", ({ url }) =>
    url === address ? new Response(page, { headers }) : new Response(null, { status: 404 }),
  );
}

function discard(session: PlatformSession): void {
  try {
    session.protocol.unhandle("https");
  } catch {
    // The handler was never installed.
  }
  session.clearStorageData().catch(() => {});
}

function addressOf({ origin }: DesktopPasskeyPrompt): string {
  return `${origin}/`;
}

function failure(reason: FailureReason): DesktopPasskeyExecutionResult {
  return { status: "failed", reason };
}

function readExecutionOutcome(value: unknown): DesktopPasskeyExecutionResult {
  const { credentialJson, reason, status } = asRecord(value) ?? {};
  if (status === "ok" && typeof credentialJson === "string" && credentialJson) return { status, credentialJson };
  return failure(readChoice(reason, FAILURE_REASONS, "failed"));
}
