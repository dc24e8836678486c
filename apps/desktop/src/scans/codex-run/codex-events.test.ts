/*
 * Feeds lines to createCodexEvents as the CLI would print them, and checks what comes out at both
 * ends. The first test collects the progress texts that reach the callback. The table test passes
 * the collected state on to findCodexFailure, together with an exit code, and compares the
 * resulting message.
 */
import { expect, test } from "vitest";
import { createCodexEvents } from "./codex-events.ts";
import { findCodexFailure } from "./find-codex-failure.ts";

const say = (text: unknown) => ({ type: "item.completed", item: { type: "agent_message", text } });
/**
 * The image part has no text and must drop out, so that the two texts are joined by one blank
 * line.
 */
const content = [{ type: "output_text", text: "Reads" }, { type: "image" }, { type: "output_text", text: "files" }];

test("reports what the agent does, but no answers, data or repetitions", () => {
  const progress: string[] = [];
  const { readLine } = createCodexEvents((text) => progress.push(text));
  const read = (...events: unknown[]) => {
    for (const event of events) readLine(typeof event === "string" ? event : JSON.stringify(event));
    // Empties the list, so each expectation sees only its own events. The reader still remembers
    // the latest text from one call to the next.
    return progress.splice(0);
  };
  // Only a direct repetition is dropped: the second "A" goes, but the "A" after "B" is news again.
  expect(read(say("A"), say("A"), say("B"), say("A"))).toEqual(["A", "B", "A"]);
  // Bold marks and terminal colors go, and the space, tab and space shrink to one space. The line
  // break stays.
  expect(read({ type: "reasoning", text: " **Looks** \t for\n\u001b[1mfiles\u001b[0m " })).toEqual([
    "Looks for\nfiles",
  ]);
  expect(read({ type: "response_item", payload: { type: "message", role: "assistant", content } })).toEqual([
    "Reads\n\nfiles",
  ]);
  expect(read({ type: "event_msg", payload: { type: "agent_message", message: "Counts" } })).toEqual(["Counts"]);
  // The text is cut at the opening bracket, so the cause in brackets isn't shown.
  expect(read({ type: "error", message: "Reconnecting... waiting for network (Connection failed)" })).toEqual([
    "Reconnecting... waiting for network",
  ]);
  const answer = JSON.stringify({ envFiles: Array(500).fill({ path: ".env" }) });
  const command = { type: "item.completed", item: { type: "command_execution", aggregated_output: "SECRET=1" } };
  const final = { type: "response_item", payload: { type: "agent_message", phase: "final_answer", text: "Done" } };
  // Each entry is silent for its own reason: JSON, no letters, an escaped line break, not a
  // string, a command's output, the final answer, and two plain lines that aren't events.
  expect(read(say(answer), say("12 - 5"), say("one\\ntwo"), say(7), command, final, "SECRET=1", "[]")).toEqual([]);
});

const BROKEN_OFF = "stream disconnected before completion: stream closed before response.completed";
const INTERRUPTED = "The scan connection was interrupted. Retry this scan.";
const STARTED = '{"type":"thread.started","thread_id":"t1"}';
const COMPLETED = '{"type":"turn.completed"}';
const failed = (error: object) => JSON.stringify({ type: "turn.failed", error });
const LOST = "thread/resume: thread/resume failed: no rollout found for thread id 01 (code -32600)";
const HABITS = ['WARNING: proceeding, even though we could not "x"', "Reading additional input from stdin..."];
/**
 * The second line stands for a quoted file that continues the log record. It must not turn up in
 * an error message.
 */
const LOG = ["2026-12-31T14:07:17.319446Z ERROR codex_core::tools::router: error=not found:", "SECRET=1"];
const UNSAVED = 'Failed to write last message file "/x.json": No space left on device (os error 28)';

// Each row has the case, the printed lines, the exit code and the expected message, where null
// means success. Exit code 0 isn't enough for success: an unsaved answer, a failed turn or a turn
// without its end still counts as a failure. Of several failed turns, the first one's message is
// kept.
test.each([
  ["brings an answer", [...HABITS, STARTED, ...LOG, COMPLETED], 0, null],
  ["says why the model failed", [failed({ message: " No credit. " })], 1, "Codex scan failed: No credit."],
  ["doesn't say why", [failed({}), failed({ message: "Later." })], 1, "Codex scan failed: Codex turn failed."],
  ["exits with 0 after an interrupted answer", [failed({ message: ` ${BROKEN_OFF}\n` }), COMPLETED], 0, INTERRUPTED],
  [
    "exits with 0 after failing to save the answer",
    [STARTED, COMPLETED, ...LOG, UNSAVED],
    0,
    `Codex scan failed: ${UNSAVED}`,
  ],
  ["has lost the thread", [...HABITS, `Error: ${LOST}`, "", "Stack backtrace:", "0: x"], 1, `Error: ${LOST}`],
  ["refuses its arguments", ["error: unexpected argument", ...HABITS, ...LOG], 2, "error: unexpected argument"],
  ["dies while it quotes a file", [STARTED, ...LOG, '{"item":"SECRET=1'], null, "Codex scan exited without a status."],
  ["prints a long quotation", [...LOG, ...Array(9_000).fill("SECRET=1"), ...LOG], 1, "Codex scan exited 1."],
  ["exits without an answer", [STARTED], 0, "Codex scan exited 0."],
  [
    "fails with a long message",
    [failed({ message: "x".repeat(9_000) })],
    1,
    `Codex scan failed: ...${"x".repeat(4_000)}`,
  ],
])("finds out whether and why a run failed: the CLI %s", (_case, lines, exitCode, message) => {
  const events = createCodexEvents();
  for (const line of lines) events.readLine(line);
  expect(findCodexFailure(events, exitCode)?.message ?? null).toBe(message);
});
