export interface TestTranscript {
  id: string;
  cwd: string;
  prompt: string;
  answer: string;
  /** Tool output fills the transcript up to at least this size. */
  sizeBytes?: number;
}

/** A conversation as Codex stores it. */
export function buildCodexTranscript({ id, cwd, prompt, answer, sizeBytes }: TestTranscript): string {
  const say = (role: string, text: string) => ({
    type: "response_item",
    payload: { type: "message", role, content: [{ type: role === "user" ? "input_text" : "output_text", text }] },
  });
  return buildLines(
    [
      {
        type: "session_meta",
        payload: { id, cwd, source: "cli", instructions: "You are a coding agent.\n".repeat(200) },
      },
      say("user", `# AGENTS.md instructions for ${cwd}\n\n<INSTRUCTIONS>\nWrite tests.\n</INSTRUCTIONS>`),
      say("user", `<environment_context>\n  <cwd>${cwd}</cwd>\n</environment_context>`),
      say("user", prompt),
      say("assistant", answer),
    ],
    (output) => ({ type: "response_item", payload: { type: "function_call_output", call_id: "call_1", output } }),
    sizeBytes,
  );
}

/** A conversation as Claude Code stores it; each subagent has a transcript of its own. */
export function buildClaudeTranscript({
  id,
  cwd,
  prompt,
  answer,
  sizeBytes,
  agentIds = [],
}: TestTranscript & { agentIds?: readonly string[] }): string {
  const common = { sessionId: id, cwd, version: "2.0.1", isSidechain: false };
  const answerWith = (content: unknown) => ({ ...common, type: "user", message: { role: "user", content } });
  return buildLines(
    [
      { type: "file-history-snapshot", messageId: "1", snapshot: { trackedFileBackups: {} } },
      answerWith(prompt),
      { ...common, type: "assistant", message: { role: "assistant", content: [{ type: "text", text: answer }] } },
      ...agentIds.map((agentId) => ({ ...answerWith([]), toolUseResult: { status: "completed", agentId } })),
    ],
    (content) => ({ ...answerWith([{ type: "tool_result", content }]), toolUseResult: { stdout: content } }),
    sizeBytes,
  );
}

function buildLines(records: readonly unknown[], printByTool: (text: string) => unknown, sizeBytes = 0): string {
  const start = records.map((record) => `${JSON.stringify(record)}\n`).join("");
  const line = `${JSON.stringify(printByTool('  const title = readText(value["title"]); // “é”\n'.repeat(40)))}\n`;
  return start + line.repeat(Math.max(0, Math.ceil((sizeBytes - start.length) / line.length)));
}
