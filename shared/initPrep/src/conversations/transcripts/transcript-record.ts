import { asRecord, type JsonRecord, readRecord, readText } from "@orvane/forgebay-core/read-value";
import { cropSnippet } from "./crop-snippet.ts";
import { textFromValue } from "./text-from-value.ts";

/** What one line of a transcript adds to the preview. */
export interface RecordRoleAndText {
  role: string | null;
  text: string | null;
  title: string | null;
  latestPromptTitle: string | null;
}

/** Reads a transcript line of Codex or Claude Code, in any format that they have used. */
export function extractRecordRoleAndText(value: unknown): RecordRoleAndText {
  const record = readRecord(value);
  const payload = readRecord(record.payload);
  const item = readRecord(payload.item);
  const holders = [record, readRecord(record.message), payload, item, readRecord(readRecord(record.data).message)];
  const type = record.type === "user" || record.type === "assistant" ? record.type : null;
  const role = firstText(holders, "role") ?? type;
  const content = [...holders.map((holder) => holder.content), payload.text, item.text].find(isPresent);
  const titled = [record, payload, item];
  return {
    role,
    // Leaves out messages that Claude Code has written in the person's name: it marks them.
    text: record.isMeta === true || record.isCompactSummary === true ? null : textFromValue(content, role),
    title: cropSnippet(firstText(titled, "title") ?? firstText(titled, "customTitle") ?? firstText(titled, "aiTitle")),
    latestPromptTitle: cropSnippet(readLatestPrompt(record, payload)),
  };
}

/** The folder in which the agent worked. */
export function extractRecordCwd(value: unknown): string | null {
  const record = asRecord(value);
  return record && firstText([record, readRecord(record.payload)], "cwd");
}

function readLatestPrompt(record: JsonRecord, payload: JsonRecord): string | null {
  switch (readText(record.type)) {
    case "last-prompt":
      return firstText([record, payload], "lastPrompt");
    case "summary":
    case "task-summary":
      return firstText([record, payload], "summary");
    default:
      return null;
  }
}

function firstText(holders: readonly Readonly<JsonRecord>[], key: string): string | null {
  return holders.map((holder) => readText(holder[key])).find(Boolean) ?? null;
}

function isPresent(value: unknown): boolean {
  return value !== undefined && value !== null;
}
