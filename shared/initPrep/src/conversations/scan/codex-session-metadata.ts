/*
 * Reads from a Codex transcript's first line whether a person held the session and in which folder
 * it began. Damage doesn't hide a session: it counts as a person's, and `parseError` says what was
 * wrong.
 */
import { isRecord, readRecord } from "@orvane/forgebay-core/read-value";
import { parseJson } from "../../agent-config/rules/parse-json-record.ts";
import { FIRST_LINE_MAX_BYTES, readFirstLine } from "../transcripts/transcript-lines.ts";
import { extractRecordCwd } from "../transcripts/transcript-record.ts";
import type { Transcript } from "../transcripts/with-transcript.ts";

/** The session's details from the first line of a Codex transcript. */
export interface CodexSessionMetadata {
  /** False for the sessions of sub-agents. */
  isUserFacingSession: boolean;
  parseError: string | null;
  /**
   * Null if the first line names no folder or couldn't be read.
   */
  threadCwd: string | null;
}

export async function readCodexSessionMetadata(transcript: Transcript): Promise<CodexSessionMetadata> {
  const unknown = { isUserFacingSession: true, parseError: null, threadCwd: null };
  try {
    const { line, truncated } = await readFirstLine(transcript);
    if (truncated) return { ...unknown, parseError: `First JSONL line exceeded ${FIRST_LINE_MAX_BYTES} bytes.` };
    // A blank or absent line is no error. Broken JSON throws here, and the message, with its line
    // and column, ends up in `parseError`.
    return line?.trim() ? classifyCodexSessionMetaLine(parseJson(line)) : unknown;
  } catch (error) {
    return { ...unknown, parseError: (error as Error).message || "Failed to read Codex session metadata." };
  }
}

function classifyCodexSessionMetaLine(line: unknown): CodexSessionMetadata {
  const { type, payload } = readRecord(line);
  const { subagent, subAgent } = readRecord(readRecord(payload).source);
  // Accepts both spellings of the key. The text "review" or an empty object marks a sub-agent, an
  // array doesn't.
  const origin = subagent ?? subAgent;
  const isSubagent = type === "session_meta" && (typeof origin === "string" || isRecord(origin));
  return { isUserFacingSession: !isSubagent, parseError: null, threadCwd: extractRecordCwd(line) };
}
