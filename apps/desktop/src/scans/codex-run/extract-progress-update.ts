import { isRecord, type JsonRecord } from "@orvane/forgebay-core/read-value";
import { stripTerminalColors, truncateDiagnosticText } from "../diagnostic-text.ts";

/** What an event says to the person who waits, or null. */
export function extractDesktopLocalCodexProgressUpdate(event: Readonly<JsonRecord>): string | null {
  return tidyProgress(readReasoning(event) ?? readWrapped(event) ?? readItem(event) ?? readReconnecting(event));
}

function readReasoning({ text, type }: Readonly<JsonRecord>): string | null {
  return type === "reasoning" && typeof text === "string" ? text : null;
}

function readWrapped({ payload, type }: Readonly<JsonRecord>): string | null {
  if (!isRecord(payload) || payload.phase === "final_answer") return null;
  const counts = type === "response_item" || (type === "event_msg" && payload.type === "agent_message");
  return counts ? readAssistantText(payload) : null;
}

function readItem({ item }: Readonly<JsonRecord>): string | null {
  if (!isRecord(item)) return null;
  const counts = item.phase === "commentary" || item.type === "agent_message";
  return readReasoning(item) ?? (counts ? readAssistantText(item) : null);
}

/** The CLI waits for the network without end: only the person can decide that it's enough. */
function readReconnecting({ message, type }: Readonly<JsonRecord>): string | null {
  const [text] = (type === "error" && typeof message === "string" && /^Reconnecting\.\.\.[^(]*/.exec(message)) || [];
  return text ?? null;
}

function readAssistantText({ content, message, role, text, type }: Readonly<JsonRecord>): string | null {
  if (type === "agent_message") return [text, message].find((value) => typeof value === "string") ?? null;
  if (type !== "message" || role !== "assistant" || !Array.isArray(content)) return null;
  const texts = content.flatMap((part) =>
    isRecord(part) && part.type === "output_text" && typeof part.text === "string" ? [part.text] : [],
  );
  return texts.length ? texts.join("\n\n") : null;
}

function tidyProgress(text: string | null): string | null {
  const plain = stripTerminalColors((text ?? "").replace(/\*\*([^*]+)\*\*/g, "$1"))
    .trim()
    .replace(/[ \t]+/g, " ");
  // The agent's answer is for the client, as a whole or as a quoted part.
  const isData = (/^[{[]/.test(plain) && typeof parseJson(plain) === "object") || /\\[nrt"\\]/.test(plain);
  return isData || !/[a-z]/i.test(plain) ? null : truncateDiagnosticText(plain);
}

/** Undefined for what is no JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
