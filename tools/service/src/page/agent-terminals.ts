import {
  type CodexTerminalEvent,
  type CodexTerminalOpenResponse,
  type CodexTerminalOpenResult,
  client,
} from "./client.ts";
import { el, show } from "./dom.ts";
import { describeFailure } from "./format.ts";
import { createTerminalScreen, type TerminalScreen } from "./terminal-screen.ts";

/** A thread's details for the desktop client. */
export interface TerminalThread {
  alias: string;
  instanceId: string;
  clientThreadId: string;
  threadTitle: string;
  /** The thread's id and file in the machine's Codex, once it has begun there. */
  codex?: { threadId: string; sessionPath: string };
}

interface AgentTerminal {
  thread: TerminalThread;
  bar: HTMLElement;
  screen: TerminalScreen;
  sessionId: string | null;
  /** The number of the last output on the screen. */
  sequence: number;
  isReplaying: boolean;
}

/** With `atob`, megabytes of text take a second. The compiler's types lack this method. */
const { fromBase64 } = Uint8Array as unknown as { fromBase64(text: string): Uint8Array };
const PROGRESS: Record<string, string> = { opening: "Opening…", installing: "Installing Codex on this computer…" };
/** On Ctrl+V, the CLI itself reads the picture from the clipboard. */
const CONTROL_V = "\x16";

let isOffered: boolean | undefined;

/** Asks the client only once: the call blocks the page. */
export function canOpenAgentTerminals(): boolean {
  isOffered ??= client.desktopCodexTerminal?.isAvailable() ?? false;
  return isOffered;
}

/** The terminals in which people talk to Codex. They keep running while they are out of view. */
export function createAgentTerminals() {
  const inClient = client.desktopCodexTerminal!;
  const terminals = new Map<string, Promise<AgentTerminal>>();
  let place: HTMLElement | null = null;
  let inView: AgentTerminal | null = null;
  client.desktopCodexTerminal?.subscribe(async (event) => {
    const terminal = await terminals.get(event.clientThreadId);
    if (terminal) follow(terminal, event);
  });

  return {
    async show(nextPlace: HTMLElement, thread: TerminalThread, allowWake: boolean): Promise<void> {
      if (nextPlace === place) {
        // Updates the thread, as the person may have begun a new conversation in this terminal.
        if (inView) inView.thread = thread;
        return;
      }
      park();
      place = nextPlace;
      const known = terminals.get(thread.clientThreadId) ?? create(place, thread);
      terminals.set(thread.clientThreadId, known);
      const terminal = await known;
      if (nextPlace !== place) return;
      inView = Object.assign(terminal, { thread });
      place.replaceChildren(terminal.bar);
      terminal.screen.showIn(place);
      await open(terminal, allowWake);
    },
    park,
  };

  function park(): void {
    if (inView) ask(inView, inClient.detach);
    place = null;
    inView = null;
  }

  async function create(where: HTMLElement, thread: TerminalThread): Promise<AgentTerminal> {
    // Sends nothing during a replay: the terminal would answer the CLI's old queries again.
    const type = (data: string) =>
      terminal.isReplaying || ask(terminal, (session) => inClient.input({ ...session, data }));
    const screen = await createTerminalScreen(where, () => type(CONTROL_V));
    const bar = el("header", { class: "terminal-bar" });
    const terminal: AgentTerminal = { thread, bar, screen, sessionId: null, sequence: 0, isReplaying: false };
    screen.terminal.onData(type);
    // When the person copies text in the CLI, it asks the terminal to put the text on the clipboard.
    screen.terminal.parser.registerOscHandler(52, (data) => {
      const [, text = ""] = /^c;([\w+/]+=*)$/.exec(data) ?? [];
      if (text && !terminal.isReplaying) copy(new TextDecoder().decode(fromBase64(text)));
      return true;
    });
    screen.terminal.onResize((size) => ask(terminal, (session) => inClient.resize({ ...session, ...size })));
    return terminal;
  }

  /** Opens a session. If the thread has one already, tells the client that the person sees it again. */
  async function open(terminal: AgentTerminal, allowWake = true): Promise<void> {
    const { codex, ...thread } = terminal.thread;
    const { cols, rows } = terminal.screen.terminal;
    const openAgain = { "Open again": () => open(terminal) };
    let answer: CodexTerminalOpenResponse;
    try {
      answer = await inClient.open({
        ...thread,
        ...(codex ?? { startupAttemptId: crypto.randomUUID() }),
        mode: codex ? "resume" : "new_thread",
        primaryInstanceId: thread.instanceId,
        ...{ allowWake, cols, rows },
      });
    } catch (error) {
      tell(terminal, describeFailure(error), openAgain);
      return;
    }
    if (answer.ok) {
      takeUp(terminal, answer.value);
      return;
    }
    const { candidate, message } = answer.error;
    const closeOther = async () => {
      if (candidate) await inClient.close(candidate);
      await open(terminal);
    };
    tell(terminal, message, candidate ? { [`Close “${candidate.threadTitle}”`]: closeOther } : openAgain);
  }

  function takeUp(
    terminal: AgentTerminal,
    { replayBase64, replaySequence, sessionId, state }: CodexTerminalOpenResult,
  ): void {
    // After a reload, the session may have been running for a while: show its earlier output first.
    if (terminal.sessionId !== sessionId) {
      begin(terminal, sessionId, replaySequence);
      terminal.isReplaying = true;
      terminal.screen.terminal.write(fromBase64(replayBase64), () => {
        terminal.isReplaying = false;
      });
    }
    const { cols, rows } = terminal.screen.terminal;
    ask(terminal, (session) => inClient.resize({ ...session, cols, rows }));
    tellState(terminal, state, null);
  }

  function follow(terminal: AgentTerminal, event: CodexTerminalEvent): void {
    const isNew = event.type === "state" && event.state === "opening" && event.sessionId !== terminal.sessionId;
    if (isNew) begin(terminal, event.sessionId, 0);
    if (event.sessionId !== terminal.sessionId) return;
    if (event.type === "state") {
      tellState(terminal, event.state, event.message);
    } else if (event.sequence > terminal.sequence) {
      terminal.sequence = event.sequence;
      terminal.screen.terminal.write(fromBase64(event.data));
    }
  }

  function begin(terminal: AgentTerminal, sessionId: string, sequence: number): void {
    terminal.screen.terminal.reset();
    Object.assign(terminal, { sessionId, sequence });
  }

  function tellState(terminal: AgentTerminal, state: string, message: string | null): void {
    const { alias } = terminal.thread;
    if (state === "ready")
      tell(terminal, `Codex on ${alias}. It runs what begins with “!” as a command there.`, {
        "End session": () => ask(terminal, inClient.close),
      });
    else if (PROGRESS[state]) tell(terminal, PROGRESS[state], { Cancel: () => ask(terminal, inClient.close) });
    else tell(terminal, message || "This session has ended.", { "Open again": () => open(terminal) });
  }
}

function tell({ bar, screen }: AgentTerminal, text: string, actions: Record<string, () => unknown>): void {
  const buttons = Object.entries(actions).map(([name, act]) => {
    const onclick = () => {
      act();
      // Moves the focus to the terminal: the next Enter would press the button that soon replaces the clicked one.
      screen.terminal.focus();
    };
    return el("button", { onclick }, name);
  });
  show(bar, el("small", { role: "status" }, text), buttons);
}

function copy(text: string): void {
  const give = (event: ClipboardEvent) => {
    event.clipboardData?.setData("text/plain", text);
    event.preventDefault();
  };
  document.addEventListener("copy", give, { once: true });
  // The browser copies only shortly after a click or a key press.
  document.execCommand("copy");
  document.removeEventListener("copy", give);
}

/** Ignores failures: the session's events say when it has ended. */
function ask({ sessionId }: AgentTerminal, request: (session: { sessionId: string }) => Promise<void>): void {
  if (sessionId) request({ sessionId }).catch(() => {});
}
