/*
 * Matches the sub-agents that a parent's transcript names with the files in the `subagents` folder
 * beside it. A file must pass several checks: its name holds a referenced id, it resolves to the
 * same conversation, and it has more than snapshots.
 */
import { basename, join } from "node:path";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import type { AgentThreadImportWarning } from "../agent-thread-import-warning.ts";
import { parseJsonLine, splitLines } from "../transcripts/transcript-lines.ts";
import { type Transcript, withTranscript } from "../transcripts/with-transcript.ts";
import { type ClaudeTranscriptSession, resolveClaudeTranscriptSession } from "./claude-transcript-session.ts";
import { collectJsonlFilesRecursive } from "./collect-jsonl-files.ts";
import { isClaudeSnapshotOnlySession } from "./is-claude-snapshot-only-session.ts";

/** How much of a parent's transcript is searched for its sub-agents. */
export const SUBAGENT_REFERENCE_MAX_BYTES = 524_288;
/**
 * The group captures the id: `agent-a1.jsonl` gives `a1`.
 */
export const SUBAGENT_FILE = /^agent-([\w-]+)\.jsonl$/;
const AGENT_ID = /^[\w-]+$/;

/** The transcripts of the sub-agents that a conversation names. */
export async function findClaudeSubagents(
  parent: ClaudeTranscriptSession,
  transcript: Transcript,
  projectsDir: string,
  warnings: AgentThreadImportWarning[],
): Promise<ClaudeTranscriptSession[]> {
  // For `p/abc.jsonl`, this is `p/abc/subagents`. The slice relies on the ending, which was
  // checked when the parent was resolved.
  const folder = join(parent.sourceFilePath.slice(0, -".jsonl".length), "subagents");
  // Most conversations have no sub-agents, and needn't be searched.
  if (!(await exists(folder))) return [];
  const agentIds = await collectReferencedClaudeSubagentIds(transcript);
  if (agentIds.size === 0) return [];

  const subagents: ClaudeTranscriptSession[] = [];
  for (const filePath of await collectJsonlFilesRecursive(folder, warnings)) {
    const agentId = basename(filePath).match(SUBAGENT_FILE)?.[1];
    // Leaves out files in the folder that the searched part of the transcript doesn't name.
    if (!agentId || !agentIds.has(agentId)) continue;
    const session = await resolveClaudeTranscriptSession(filePath, projectsDir);
    // The folder is searched to any depth, and a file in a further `subagents` folder inside it
    // can belong to another parent.
    if (session?.sourceKind !== "subagent" || session.threadId !== parent.threadId) continue;
    if (!(await withTranscript(filePath, isClaudeSnapshotOnlySession))) subagents.push(session);
  }
  return subagents;
}

async function collectReferencedClaudeSubagentIds(transcript: Transcript): Promise<Set<string>> {
  const agentIds = new Set<string>();
  // If the transcript can't be read, no ids are found, and the conversation is listed without
  // sub-agents.
  const head = await transcript.readHead(SUBAGENT_REFERENCE_MAX_BYTES).catch(() => Buffer.alloc(0));
  for (const line of splitLines(head)) {
    // Parsing every line takes many times as long as looking for the few that name an agent.
    if (!line.includes('"agentId"')) continue;
    // Only an id in a tool's result counts. A message that merely quotes `"agentId"` gets past the
    // quick check above, but adds nothing here.
    const agentId = readText(readRecord(readRecord(parseJsonLine(line)).toolUseResult).agentId);
    // Rejects empty text and ids that couldn't occur in a file name of the expected form.
    if (AGENT_ID.test(agentId)) agentIds.add(agentId);
  }
  return agentIds;
}
