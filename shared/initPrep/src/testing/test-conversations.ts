/*
 * Maps file paths to transcripts for an active Codex thread, an archived one and a Claude
 * conversation with subagents. The ids are shared constants because each appears both in a file
 * name and inside the transcript.
 */
import { buildClaudeTranscript, buildCodexTranscript } from "./build-transcripts.ts";

export const TEST_THREAD_IDS = {
  codex: "0199a213-81c0-7800-8aa1-bbab2a035a53",
  archivedCodex: "0199a213-81c0-7800-8aa1-bbab2a035a54",
  claude: "5b1c3f1e-6f0e-4c52-9a53-0f4f3c1f7a10",
};

/** The conversations of a person who works on one project with both agents: paths in the home folder to contents. */
export function buildTestConversations(cwd: string): Record<string, string> {
  const { codex, archivedCodex, claude } = TEST_THREAD_IDS;
  // Each character other than a letter, digit or underscore becomes a hyphen, so `/tmp/a_b/app`
  // gives `-tmp-a_b-app`.
  const claudeProject = `.claude/projects/${cwd.replace(/\W/g, "-")}`;
  // Includes uneven cases: the index has its id in capitals, the archived thread belongs to
  // another folder, and one subagent file holds an empty object.
  return {
    [`.codex/sessions/2026/03/01/rollout-2026-03-01T10-00-00-${codex}.jsonl`]: buildCodexTranscript({
      id: codex,
      cwd,
      prompt: "Why is the build slow?",
      answer: "It compiles everything twice.",
    }),
    ".codex/session_index.jsonl": `${JSON.stringify({ id: codex.toUpperCase(), thread_name: "Slow build" })}\n`,
    [`.codex/archived_sessions/rollout-2026-02-01T10-00-00-${archivedCodex}.jsonl`]: buildCodexTranscript({
      id: archivedCodex,
      cwd: "/elsewhere",
      prompt: "Rename the package.",
      answer: "Done.",
    }),
    [`${claudeProject}/${claude}.jsonl`]: buildClaudeTranscript({
      id: claude,
      cwd,
      prompt: "Add a dark theme.",
      answer: "I'll look at the colours first.",
      agentIds: ["a1"],
    }),
    [`${claudeProject}/${claude}/subagents/agent-a1.jsonl`]: buildClaudeTranscript({
      id: claude,
      cwd,
      prompt: "List all colours.",
      answer: "There are 12.",
    }),
    [`${claudeProject}/${claude}/subagents/agent-unnamed.jsonl`]: "{}\n",
  };
}
