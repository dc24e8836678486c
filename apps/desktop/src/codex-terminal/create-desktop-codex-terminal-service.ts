/*
 * Keeps up to four terminal sessions in a map by account and thread, and routes each page request
 * to its session. `open` first ends the sessions of other accounts, then either shows the thread's
 * existing session or starts a fresh one. A session enters the map before its slow opening begins
 * and leaves it through `onEnd`, so the map is the single record of what is open. The other
 * methods find sessions by id, and all forms of closing go through `endWhere`.
 */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import type { ForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import { CodedError } from "@orvane/forgebay-core/coded-error";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { asRecord, type JsonRecord, readRecord } from "@orvane/forgebay-core/read-value";
import type {
  CodexTerminalEvent,
  CodexTerminalLimit,
  CodexTerminalOpenResult,
} from "../bridge/contract/codex-terminal.ts";
import { CodexTerminalSession } from "./codex-terminal-session.ts";
import { LOG_TAG } from "./log-tag.ts";
import { type OpenTerminalDeps, openCodexTerminal } from "./open-codex-terminal.ts";
import { readOpenRequest, readSize, readThreadIdentity } from "./read-open-request.ts";

/**
 * Parked terminals count too, as they stay in the map.
 */
export const MAX_RENDERERS = 4;
/**
 * Compared with a string's length, so it limits UTF-16 units rather than bytes. Input of exactly
 * 1,048,576 units passes.
 */
const MAX_INPUT_LENGTH = 1024 ** 2;

export interface CodexTerminalServiceDeps extends OpenTerminalDeps {
  accountScopeProvider(): Promise<ForgebayAccountScope>;
  onEvent(event: CodexTerminalEvent): void;
  platform?: NodeJS.Platform;
}

export class DesktopCodexTerminalLimitError extends CodedError<"renderer_limit_reached"> {
  override readonly name = "DesktopCodexTerminalLimitError";
  /** The terminal that has been parked the longest; null while all are in view. */
  readonly candidate: CodexTerminalLimit["candidate"];

  constructor(candidate: CodexTerminalLimit["candidate"]) {
    super("Close a parked Codex terminal before opening another one.", "renderer_limit_reached");
    this.candidate = candidate;
  }
}

/** Manages the agents' terminals, one for each thread of an account, and checks what pages send. */
export function createDesktopCodexTerminalService({
  accountScopeProvider,
  onEvent,
  platform = process.platform,
  ...deps
}: CodexTerminalServiceDeps) {
  /** The open terminals by account and thread, the oldest first. */
  const sessions = new Map<string, CodexTerminalSession>();
  // Looks at the disk on each call, so a helper that appears or vanishes while the app runs is
  // noticed.
  const isBuilt = () => existsSync(deps.helperPath);

  return {
    isAvailable: () => (platform === "darwin" || platform === "linux") && isBuilt(),
    open,
    input(request: unknown): void {
      const { data, sessionId } = readRecord(request);
      const session = findSession(sessionId);
      // Covers two cases: the session has ended or never existed, or it is still opening and has
      // no terminal yet.
      if (!session?.terminal) throw new Error("Codex Terminal is not open.");
      if (typeof data !== "string" || data.length > MAX_INPUT_LENGTH) throw new Error("Invalid Codex Terminal input.");
      session.type(data);
    },
    resize(request: unknown): void {
      const session = findSession(readRecord(request).sessionId);
      // An unknown session is ignored rather than refused, unlike in `input`, and its size isn't
      // even read.
      if (!session) return;
      // A terminal that is still opening starts with this size.
      session.size = readSize(readRecord(request));
      session.terminal?.resize(session.size);
    },
    detach(request: unknown): void {
      findSession(readRecord(request).sessionId)?.show(false);
    },
    detachAll(): void {
      // Sessions already parked are left alone, so their `lastViewedAt`, which decides the
      // candidate, stays as it was.
      for (const session of sessions.values()) if (session.visible) session.show(false);
    },
    close: (request: unknown) => endWhere(({ sessionId }) => sessionId === readRecord(request).sessionId),
    async closeThread(request: unknown): Promise<void> {
      // Read before anything ends, so the identity is worked out only once for all sessions.
      const identity = readThreadIdentity(readRecord(request));
      await endWhere(({ clientThreadId }) => clientThreadId === identity);
    },
    closeAll: () => endWhere(() => true),
    /** Ends the terminals of all users but this one; with null, all terminals. */
    keepOnlyOwner: (ownerKey: string | null) =>
      endWhere(({ accountScope }) => accountScope.ownerKey !== ownerKey, ACCOUNT_CHANGED),
  };

  async function open(request: unknown): Promise<CodexTerminalOpenResult> {
    const fields = asRecord(request);
    if (!fields) throw new Error("Invalid Codex Terminal request.");
    if (!isBuilt()) throw new Error("Codex Terminal is unavailable in this desktop build.");
    const accountScope = await accountScopeProvider();
    const { accountKey } = accountScope;
    // Must come before the lookup below. Awaiting the endings also frees their places, so
    // terminals of a former account don't count towards the limit.
    await endWhere((session) => session.accountScope.accountKey !== accountKey, ACCOUNT_CHANGED);

    // No `await` from here until the session is in the map, or two calls at once could open two terminals for one
    // thread.
    const key = `${accountKey}:${readThreadIdentity(fields)}`;
    const session = sessions.get(key);
    // For a thread that is already open, only its identity is read; the other fields of the
    // request have no effect. The result may describe a session that is still opening.
    if (!session) return openFresh(key, accountScope, fields);
    session.show(true);
    return session.describe({ reused: true });
  }

  // Runs without a pause up to `openCodexTerminal`, so the check of the limit and the insertion
  // can't be separated by another call.
  async function openFresh(
    key: string,
    accountScope: ForgebayAccountScope,
    fields: Readonly<JsonRecord>,
  ): Promise<CodexTerminalOpenResult> {
    if (sessions.size >= MAX_RENDERERS) throw new DesktopCodexTerminalLimitError(findCandidate());
    const request = readOpenRequest(fields);
    // `onEnd` frees the thread's key and its place under the limit.
    const session = new CodexTerminalSession(accountScope, request, { onEnd: () => sessions.delete(key), onEvent });
    // Comes before the first event, which tells the page the session's id. A page can thus close
    // or resize the session at once.
    sessions.set(key, session);
    session.announce("opening");

    const requestId = randomUUID().replaceAll("-", "");
    // Used only in the log. The mode "resume" gives "/ws#codex_tui_open", any other
    // "/ws#codex_tui_new_thread_open".
    const path = `/ws#codex_tui_${request.thread.mode === "resume" ? "open" : "new_thread_open"}`;
    const { clientThreadId, instanceId } = request;
    const startedAt = performance.now();
    const measure = () => Math.round(performance.now() - startedAt);
    console.info(LOG_TAG, "Codex terminal open started", { requestId, path, clientThreadId, instanceId });
    try {
      await openCodexTerminal(session, request, { ...deps, requestId });
      console.info(LOG_TAG, "Codex terminal open completed", { requestId, path, status: "ok", durationMs: measure() });
      return session.describe({ reused: false });
    } catch (error) {
      const outcome = { requestId, path, status: "error", durationMs: measure(), error: errorMessage(error) };
      console.error(LOG_TAG, "Codex terminal open failed", outcome);
      // Closing a session during its opening also leads here, so `end` has to tolerate a second
      // call. It is awaited before the error is rethrown, so that the caller hears of the failure
      // only after the cleanup.
      await session.end("error", errorMessage(error));
      throw error;
    }
  }

  /** Undefined for a session that has ended. */
  function findSession(sessionId: unknown): CodexTerminalSession | undefined {
    return [...sessions.values()].find((session) => session.sessionId === sessionId);
  }

  function findCandidate(): CodexTerminalLimit["candidate"] {
    const parked = [...sessions.values()].filter(({ visible }) => !visible);
    // Sorts the array made by `filter`, not the map. On equal times the session that was opened
    // first wins.
    const [oldest] = parked.sort((a, b) => a.lastViewedAt - b.lastViewedAt);
    if (!oldest) return null;
    const { clientThreadId, sessionId, threadTitle } = oldest;
    return { sessionId, clientThreadId, threadTitle };
  }

  async function endWhere(isMeant: (session: CodexTerminalSession) => boolean, message?: string): Promise<void> {
    // The sessions are copied into an array first, because each ending removes its entry from the
    // map. They end side by side, and one that fails doesn't stop the others.
    await Promise.all([...sessions.values()].filter(isMeant).map((session) => session.end("closed", message)));
  }
}

const ACCOUNT_CHANGED = "The signed-in account changed.";
