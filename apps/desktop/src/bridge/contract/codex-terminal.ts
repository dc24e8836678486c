/*
 * Defines the channels through which a page runs terminal sessions in the main process, and the
 * shapes that travel over them. A page asks `isAvailable` synchronously, then calls `open`, whose
 * successful answer holds the `sessionId` that `input`, `resize`, `detach` and `close` need.
 * Output and state changes of the sessions share one event, so a listener has to sort them by
 * `sessionId`.
 */
import { event, request, yesOrNo } from "./channel.ts";
import { asSent } from "./event-readers.ts";

export const codexTerminalChannels = {
  isAvailable: yesOrNo("desktop-codex-terminal:is-available"),
  open: request<(request: CodexTerminalOpenRequest) => CodexTerminalOpenResponse>("desktop-codex-terminal:open", 1),
  input: request<(request: { sessionId: string; data: string }) => void>("desktop-codex-terminal:input", 1),
  resize: request<(request: { sessionId: string; cols: number; rows: number }) => void>(
    "desktop-codex-terminal:resize",
    1,
  ),
  detach: request<(request: { sessionId: string }) => void>("desktop-codex-terminal:detach", 1),
  close: request<(request: { sessionId: string }) => void>("desktop-codex-terminal:close", 1),
  closeThread: request<(request: { clientThreadId: string }) => void>("desktop-codex-terminal:close-thread", 1),
  closeAll: request<() => void>("desktop-codex-terminal:close-all"),
  subscribe: event("desktop-codex-terminal:event", asSent<CodexTerminalEvent>()),
};

/** The page finds it as `window.desktopCodexTerminal`. */
export const codexTerminalObject = { version: 1, ...codexTerminalChannels };

export interface CodexTerminalOpenRequest {
  mode: "new_thread" | "resume";
  alias: string;
  instanceId: string;
  primaryInstanceId: string;
  clientThreadId: string;
  threadId?: string;
  sessionPath?: string;
  startupAttemptId?: string;
  threadTitle?: string;
  allowWake?: boolean;
  cols?: number;
  rows?: number;
}

export interface CodexTerminalOpenResult {
  sessionId: string;
  clientThreadId: string;
  state: CodexTerminalSessionState;
  /** The session's latest output, up to the event with the number `replaySequence`. */
  replayBase64: string;
  /**
   * Output events carry a `sequence` as well. With 40 here, the events up to 40 are already part
   * of `replayBase64`, and writing them again would show their output twice; 41 is the first to
   * add.
   */
  replaySequence: number;
  reused: boolean;
}

export type CodexTerminalSessionState =
  "closed" | "disconnected" | "error" | "exited" | "installing" | "opening" | "ready";

/** At the limit of open sessions, the error may name one that the page can offer to close. Other errors are thrown. */
export type CodexTerminalOpenResponse =
  { ok: true; value: CodexTerminalOpenResult } | { ok: false; error: CodexTerminalLimit };

/**
 * A null `candidate` means that the answer names no session to close, so the page has to handle
 * the limit without one.
 */
export interface CodexTerminalLimit {
  code: "renderer_limit_reached";
  message: string;
  candidate: { sessionId: string; clientThreadId: string; threadTitle: string } | null;
}

/**
 * The shared fields are joined with one of two variants. Checking `type` narrows the event to
 * either a state with its message or numbered output.
 */
export type CodexTerminalEvent = { version: 1; sessionId: string; clientThreadId: string } & (
  | { type: "state"; state: CodexTerminalSessionState; message: string | null }
  | { type: "output"; sequence: number; data: string }
);
