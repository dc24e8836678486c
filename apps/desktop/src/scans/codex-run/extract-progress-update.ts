import { isRecord, type JsonRecord } from "@orvane/forgebay-core/read-value";
import { stripTerminalColors, truncateDiagnosticText } from "../diagnostic-text.ts";

/** Returns the text in an event that tells the user about the progress, or null. */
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

/** Tells the user that the CLI has lost its connection: it keeps trying to reconnect until the user stops it. */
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
  // Hides JSON, or an escaped part of it: that is the agent's answer, which is for the client and not for the user.
  const isData = (/^[{[]/.test(plain) && typeof parseJson(plain) === "object") || /\\[nrt"\\]/.test(plain);
  return isData || !/[a-z]/i.test(plain) ? null : truncateDiagnosticText(plain);
}

/** Undefined for invalid JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
