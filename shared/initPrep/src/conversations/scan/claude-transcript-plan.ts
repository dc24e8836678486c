/*
 * Decides whether a Claude transcript is a conversation of its own, and gathers the files that
 * make it up. The path and thread id are settled first, then the kind of file and its content, and
 * only a transcript that passes is searched for sub-agents. The folder in which it began is read
 * in a separate pass over its first records.
 */
import { stat } from "node:fs/promises";
import { basename } from "node:path";
import { readRecord } from "@orvane/forgebay-core/read-value";
import type { AgentThreadImportWarning } from "../agent-thread-import-warning.ts";
import { readCompleteJsonRecordsHead } from "../transcripts/transcript-lines.ts";
import { extractRecordCwd } from "../transcripts/transcript-record.ts";
import type { Transcript } from "../transcripts/with-transcript.ts";
import { type ClaudeTranscriptSession, resolveClaudeTranscriptSession } from "./claude-transcript-session.ts";
import { findClaudeSubagents, SUBAGENT_FILE, SUBAGENT_REFERENCE_MAX_BYTES } from "./find-claude-subagents.ts";
import { isClaudeSnapshotOnlySession } from "./is-claude-snapshot-only-session.ts";

/**
 * Keeps the search for a folder short in long transcripts. If no record within these limits names
 * one, the folder is unknown.
 */
const CWD_SCAN_LIMITS = { maxBytes: 1_048_576, maxLines: 80 };

/** The files of one conversation. */
export interface ClaudeTranscriptPlan
  extends Pick<ClaudeTranscriptSession, "parentFilePath" | "parentSessionPath" | "projectName" | "threadId"> {
  /** The conversation's own transcript, then those of its sub-agents. */
  sources: ClaudeTranscriptSource[];
}

/**
 * `installPath` equals `sessionPath`, so a file keeps its place relative to the projects folder.
 */
export interface ClaudeTranscriptSource {
  kind: ClaudeTranscriptSession["sourceKind"];
  filePath: string;
  sessionPath: string;
  installPath: string;
}

/** Returns null for a transcript that isn't a conversation of its own, such as a sub-agent's. */
export async function buildClaudeTranscriptPlanFromParentFilePath(
  transcript: Transcript,
  projectsDir: string,
  warnings: AgentThreadImportWarning[],
): Promise<ClaudeTranscriptPlan | null> {
  const parent = await resolveClaudeTranscriptSession(transcript.filePath, projectsDir);
  // Also covers null, for a file that belongs to no conversation.
  if (parent?.sourceKind !== "parent") return null;
  const { threadId, projectName, parentFilePath, parentSessionPath } = parent;
  const info = await stat(parentFilePath).catch(() => null);
  // Each check runs only if those before it passed, so content is read only once the path is known
  // to be a regular file.
  if (!info?.isFile() || (await isClaudeSnapshotOnlySession(transcript)) || (await isSubagent(transcript))) return null;
  // Compares the size alone, before the search, so a large transcript gets the warning even if it
  // has no sub-agents. One of 600,000 bytes gets it, one of exactly 524,288 doesn't.
  if (info.size > SUBAGENT_REFERENCE_MAX_BYTES) {
    warnings.push({
      code: "claude_subagent_reference_scan_truncated",
      message: "A large Claude transcript was scanned with bounded subagent-reference discovery.",
      details: { path: parentFilePath, scannedBytes: SUBAGENT_REFERENCE_MAX_BYTES, sizeBytes: info.size },
    });
  }
  // The parent must stay first, as `sources` promises.
  const sessions = [parent, ...(await findClaudeSubagents(parent, transcript, projectsDir, warnings))];
  return {
    threadId,
    projectName,
    parentFilePath,
    parentSessionPath,
    sources: sessions.map(({ sourceKind, sourceFilePath, sourceSessionPath }) => ({
      kind: sourceKind,
      filePath: sourceFilePath,
      sessionPath: sourceSessionPath,
      installPath: sourceSessionPath,
    })),
  };
}

/** Claude Code 2.0 kept the transcripts of sub-agents beside the conversations. */
async function isSubagent(transcript: Transcript): Promise<boolean> {
  // The name alone doesn't decide: `agent-main.jsonl` with `isSidechain` false is a conversation.
  // But it spares most other files the read.
  if (!SUBAGENT_FILE.test(basename(transcript.filePath))) return false;
  try {
    // Takes just the first record, under the same byte limit.
    const { value } = await readCompleteJsonRecordsHead(transcript, { ...CWD_SCAN_LIMITS, maxLines: 1 }).next();
    return readRecord(value).isSidechain === true;
  } catch {
    // When in doubt, the transcript stays a conversation, so that damage doesn't hide it from the
    // list.
    return false;
  }
}

/** The folder in which a conversation began. */
export async function readClaudeThreadCwd(transcript: Transcript): Promise<string | null> {
  try {
    // The first folder found wins, so a later change of folder doesn't move the conversation to
    // another project.
    for await (const record of readCompleteJsonRecordsHead(transcript, CWD_SCAN_LIMITS)) {
      const cwd = extractRecordCwd(record);
      if (cwd) return cwd;
    }
  } catch {
    // Without a readable transcript, the folder stays unknown.
  }
  return null;
}
