import { parseJsonLine, readCompleteJsonRecordsHead, splitLines } from "./transcript-lines.ts";
import { extractRecordRoleAndText, type RecordRoleAndText } from "./transcript-record.ts";
import type { Transcript } from "./with-transcript.ts";

const HEAD_BYTES = 98_304;
const TAIL_BYTES = 65_536;
/** Marks a transcript of Codex. Its tools and instructions come first, and can fill the first `HEAD_BYTES`. */
const CODEX_MARK = { text: '"session_meta"', maxBytes: 1_024 };
const CODEX_MESSAGE_LIMITS = { maxBytes: 524_288, maxLines: Number.POSITIVE_INFINITY };
const TITLE_KEYS = ['itle"', '"lastPrompt"', '"summary"'];

/** What people recognise a conversation by. */
export interface TranscriptPreview {
  title: string | null;
  latestPromptTitle: string | null;
  firstUserMessage: string | null;
  firstAssistantMessage: string | null;
}

/** Returns an empty preview if the file can't be read. `includeTail` also finds newer titles at the file's end. */
export async function readTranscriptPreview(
  transcript: Transcript,
  { includeTail = false }: { includeTail?: boolean } = {},
): Promise<TranscriptPreview> {
  const preview = createEmptyPreview();
  try {
    const head = await transcript.readHead(HEAD_BYTES);
    for (const line of splitLines(head)) addLine(preview, line);
    const isOfCodex = head.subarray(0, CODEX_MARK.maxBytes).includes(CODEX_MARK.text);
    if (isOfCodex && head.length === HEAD_BYTES && !preview.firstUserMessage) {
      for await (const record of readCompleteJsonRecordsHead(transcript, CODEX_MESSAGE_LIMITS)) {
        addMessage(preview, extractRecordRoleAndText(record));
        if (hasMessages(preview)) break;
      }
    }
    if (includeTail && head.length > TAIL_BYTES) {
      for (const line of splitLines(await transcript.readTail(TAIL_BYTES))) addLine(preview, line);
    }
    return preview;
  } catch {
    return createEmptyPreview();
  }
}

function addLine(preview: TranscriptPreview, line: Buffer): void {
  // With both messages found, only titles matter: searching for their keys is many times faster than parsing each line.
  if (hasMessages(preview) && !TITLE_KEYS.some((key) => line.includes(key))) return;
  const record = extractRecordRoleAndText(parseJsonLine(line));
  preview.title = record.title ?? preview.title;
  preview.latestPromptTitle = record.latestPromptTitle ?? preview.latestPromptTitle;
  addMessage(preview, record);
}

function addMessage(preview: TranscriptPreview, { role, text }: RecordRoleAndText): void {
  if (role === "user") preview.firstUserMessage ??= text;
  if (role === "assistant") preview.firstAssistantMessage ??= text;
}

function hasMessages({ firstAssistantMessage, firstUserMessage }: TranscriptPreview): boolean {
  return firstUserMessage !== null && firstAssistantMessage !== null;
}

function createEmptyPreview(): TranscriptPreview {
  return { title: null, latestPromptTitle: null, firstUserMessage: null, firstAssistantMessage: null };
}
