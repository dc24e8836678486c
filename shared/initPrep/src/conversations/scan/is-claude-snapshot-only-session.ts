/*
 * Tells from the start of a transcript whether it holds snapshots and nothing else.
 */
import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import { parseJsonLine, splitLines } from "../transcripts/transcript-lines.ts";
import type { Transcript } from "../transcripts/with-transcript.ts";

const SNAPSHOT_DETECT_BYTES = 65_536;

/** Claude Code also writes transcripts without a conversation, only with snapshots of changed files. */
export async function isClaudeSnapshotOnlySession(transcript: Transcript): Promise<boolean> {
  // A transcript that can't be read doesn't count as snapshots, so this check won't drop it.
  return transcript.readHead(SNAPSHOT_DETECT_BYTES).then(holdsOnlySnapshots, () => false);
}

function holdsOnlySnapshots(head: Buffer): boolean {
  let hasSnapshot = false;
  for (const line of splitLines(head)) {
    if (!line.toString().trim()) continue;
    // One line of another type settles it, so the rest needn't be parsed.
    if (readText(readRecord(parseJsonLine(line)).type) !== "file-history-snapshot") return false;
    hasSnapshot = true;
  }
  // Stays false for an empty or blank transcript.
  return hasSnapshot;
}
