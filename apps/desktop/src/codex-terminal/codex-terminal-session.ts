import { randomUUID } from "node:crypto";
import type { Readable } from "node:stream";
import type { ForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import { untilAborted, within } from "@orvane/forgebay-core/time-limit";
import type {
  CodexTerminalEvent,
  CodexTerminalOpenResult,
  CodexTerminalSessionState,
} from "../bridge/contract/codex-terminal.ts";
import { createOutputPace } from "./create-output-pace.ts";
import { createOutputReplay } from "./create-output-replay.ts";
import { gatherOutput } from "./gather-output.ts";
import type { OpenRequest, TerminalSize } from "./read-open-request.ts";
import type { PtyBridge } from "./start-pty-bridge.ts";

export const OUTPUT_REPLAY_LIMIT_BYTES = 4 * 1024 ** 2;
const RELEASE_LIMIT_MS = 5_000;

export type FinalState = "closed" | "disconnected" | "error" | "exited";

type News =
  | { type: "state"; state: CodexTerminalSessionState; message: string | null }
  | { type: "output"; sequence: number; data: string };

export interface SessionOwner {
  /** Called first when a session ends, so that its thread can be opened again. */
  onEnd(session: CodexTerminalSession): void;
  onEvent(event: CodexTerminalEvent): void;
}

/** One terminal with its process and connections, from the request to open it until it ends. */
export class CodexTerminalSession {
  readonly accountScope: ForgebayAccountScope;
  readonly clientThreadId: string;
  readonly sessionId = `codex-terminal-${randomUUID()}`;
  readonly threadTitle: string;
  visible = true;
  lastViewedAt = Date.now();
  size: TerminalSize;
  terminal: Pick<PtyBridge, "resize" | "type"> | null = null;

  readonly #owner: SessionOwner;
  readonly #ending = new AbortController();
  readonly #releases: (() => unknown)[] = [];
  readonly #output = createOutputReplay(OUTPUT_REPLAY_LIMIT_BYTES);
  #outputSequence = 0;
  #pace: ReturnType<typeof createOutputPace> | null = null;
  #state: CodexTerminalSessionState = "opening";

  constructor(
    accountScope: ForgebayAccountScope,
    { clientThreadId, cols, rows, threadTitle }: OpenRequest,
    owner: SessionOwner,
  ) {
    this.accountScope = accountScope;
    this.clientThreadId = clientThreadId;
    this.threadTitle = threadTitle;
    this.size = { cols, rows };
    this.#owner = owner;
  }

  get state(): CodexTerminalSessionState {
    return this.#state;
  }

  /** Aborted when the session ends. */
  get signal(): AbortSignal {
    return this.#ending.signal;
  }

  /** Notes whether the terminal is in view. A terminal out of view is parked: it keeps running. */
  show(visible: boolean): void {
    this.visible = visible;
    this.lastViewedAt = Date.now();
  }

  setState(state: CodexTerminalSessionState): void {
    this.#state = state;
    this.announce(state);
  }

  announce(state: CodexTerminalSessionState, message: string | null = null): void {
    this.#send({ type: "state", state, message });
  }

  /** Shows what the terminal's program writes, as fast as the page draws it. */
  follow(output: Readable): void {
    const source = gatherOutput(output, (bytes) => {
      if (this.signal.aborted) return;
      this.#output.append(bytes);
      this.#draw(bytes);
      pace.add(bytes);
    });
    const pace = createOutputPace({ output: source, ask: (question) => this.#draw(question) });
    this.#pace = pace;
    // The helper exits only when all its output has been read, so paused output has to resume.
    this.atEnd(pace.goOn);
  }

  type(text: string): void {
    const typed = this.#pace?.takeAnswer(text) ?? text;
    if (typed) this.terminal?.type(typed);
  }

  describe({ reused }: { reused: boolean }): CodexTerminalOpenResult {
    // Resumes output that was paused until the page confirms what it has drawn: a reloaded page never does.
    if (reused) this.#pace?.goOn();
    return {
      sessionId: this.sessionId,
      clientThreadId: this.clientThreadId,
      state: this.state,
      replayBase64: this.#output.read().toString("base64"),
      replaySequence: this.#outputSequence,
      reused,
    };
  }

  /** Waits for a step of opening the terminal. Rejects as soon as the session ends. */
  take<Made>(step: Promise<Made>): Promise<Made> {
    return untilAborted(step, this.signal);
  }

  /** Calls `release` when the session ends, or at once if it has ended. */
  atEnd(release: () => unknown): void {
    if (this.signal.aborted) release();
    else this.#releases.push(release);
  }

  async end(state: FinalState, message: string | null = null): Promise<void> {
    if (this.signal.aborted) return;
    this.#state = state;
    this.#ending.abort(new Error(message ?? "Codex Terminal closed."));
    this.#owner.onEnd(this);
    // The page learns of the end even if the cleanup fails or hangs.
    await within(Promise.allSettled(this.#releases.map(async (release) => release())), RELEASE_LIMIT_MS);
    this.announce(state, message);
  }

  #draw(bytes: Buffer): void {
    this.#outputSequence += 1;
    this.#send({ type: "output", sequence: this.#outputSequence, data: bytes.toString("base64") });
  }

  #send(news: News): void {
    const { clientThreadId, sessionId } = this;
    this.#owner.onEvent({ version: 1, sessionId, clientThreadId, ...news });
  }
}
