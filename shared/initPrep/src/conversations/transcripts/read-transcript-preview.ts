import { parseJsonLine, splitLines } from "./transcript-lines.ts";
import { extractRecordRoleAndText } from "./transcript-record.ts";
import type { Transcript } from "./with-transcript.ts";

const HEAD_BYTES = 98_304;
const TAIL_BYTES = 65_536;
const TITLE_KEYS = ['itle"', '"lastPrompt"', '"summary"'];

/** What people recognise a conversation by. */
export interface TranscriptPreview {
  title: string | null;
  latestPromptTitle: string | null;
  firstUserMessage: string | null;
  firstAssistantMessage: string | null;
}

/** Empty for a file that can't be read. The tail may hold a newer title. */
export async function readTranscriptPreview(
  transcript: Transcript,
  { includeTail = false }: { includeTail?: boolean } = {},
): Promise<TranscriptPreview> {
  const preview = createEmptyPreview();
  try {
    const head = await transcript.readHead(HEAD_BYTES);
    for (const line of splitLines(head)) addLine(preview, line);
    if (includeTail && head.length > TAIL_BYTES) {
      for (const line of splitLines(await transcript.readTail(TAIL_BYTES))) addLine(preview, line);
    }
    return preview;
  } catch {
    return createEmptyPreview();
  }
}

function addLine(preview: TranscriptPreview, line: Buffer): void {
  const hasMessages = preview.firstUserMessage && preview.firstAssistantMessage;
  // Parsing every line takes many times as long as looking for the keys that still count.
  if (hasMessages && !TITLE_KEYS.some((key) => line.includes(key))) return;
  const { role, text, title, latestPromptTitle } = extractRecordRoleAndText(parseJsonLine(line));
  preview.title = title ?? preview.title;
  preview.latestPromptTitle = latestPromptTitle ?? preview.latestPromptTitle;
  if (role === "user") preview.firstUserMessage ??= text;
  if (role === "assistant") preview.firstAssistantMessage ??= text;
}

function createEmptyPreview(): TranscriptPreview {
  return { title: null, latestPromptTitle: null, firstUserMessage: null, firstAssistantMessage: null };
}
