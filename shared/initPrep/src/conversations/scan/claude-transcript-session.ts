import { join, relative, resolve, sep } from "node:path";
import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import { parseJsonLine, splitLines } from "../transcripts/transcript-lines.ts";
import { type Transcript, withTranscript } from "../transcripts/with-transcript.ts";

const SESSION_ID_DETECT_BYTES = 65_536;
const SUBAGENTS_DIR = "subagents";

/** A transcript and its conversation. Session paths are relative to the projects folder, with "/" between names. */
export interface ClaudeTranscriptSession {
  threadId: string;
  /** The name of the folder that Claude Code made for the project. */
  projectName: string;
  parentFilePath: string;
  parentSessionPath: string;
  /** Sub-agents have transcripts of their own. */
  sourceKind: "parent" | "subagent";
  sourceFilePath: string;
  sourceSessionPath: string;
}

/** Finds the conversation to which a transcript belongs. Null if the file belongs to none. */
export async function resolveClaudeTranscriptSession(
  filePath: string,
  projectsDir: string,
): Promise<ClaudeTranscriptSession | null> {
  const root = resolve(projectsDir);
  const sourceFilePath = resolve(filePath.trim());
  if (!sourceFilePath.endsWith(".jsonl") || !sourceFilePath.startsWith(`${root}${sep}`)) return null;
  const [projectName, ...segments] = relative(root, sourceFilePath).split(sep);
  if (!projectName || segments.length === 0) return null;

  const subagentsIndex = segments.lastIndexOf(SUBAGENTS_DIR);
  const sourceKind = subagentsIndex > 0 ? "subagent" : "parent";
  const parentFilePath =
    sourceKind === "parent" ? sourceFilePath : `${join(root, projectName, ...segments.slice(0, subagentsIndex))}.jsonl`;

  const threadId =
    readThreadIdFromPath(segments, subagentsIndex) ||
    (await readClaudeSessionIdFromPath(parentFilePath)) ||
    (sourceKind === "subagent" && (await readClaudeSessionIdFromPath(sourceFilePath)));
  if (!threadId) return null;
  const toSessionPath = (path: string) => relative(root, path).replaceAll(sep, "/");
  return {
    threadId,
    projectName,
    parentFilePath,
    parentSessionPath: toSessionPath(parentFilePath),
    sourceKind,
    sourceFilePath,
    sourceSessionPath: toSessionPath(sourceFilePath),
  };
}

/** Files directly in a project's folder, and the folders beside them, are named after their conversation's id. */
function readThreadIdFromPath([name = "", ...deeper]: readonly string[], subagentsIndex: number): string {
  if (subagentsIndex === 1) return name.trim();
  return deeper.length === 0 ? name.replace(/\.jsonl$/i, "").trim() : "";
}

async function readClaudeSessionIdFromPath(filePath: string): Promise<string | null> {
  return withTranscript(filePath, readClaudeSessionId).catch(() => null);
}

async function readClaudeSessionId(transcript: Transcript): Promise<string | null> {
  for (const line of splitLines(await transcript.readHead(SESSION_ID_DETECT_BYTES))) {
    const record = readRecord(parseJsonLine(line));
    const sessionId = readText(record.sessionId) || readText(record.session_id);
    if (sessionId) return sessionId;
  }
  return null;
}
