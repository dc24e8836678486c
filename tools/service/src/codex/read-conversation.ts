import { isRecord, type JsonRecord, readRecord } from "@orvane/forgebay-core/read-value";

export interface Conversation {
  /** The JSON schema of the answer; null when people just talk to the model. */
  schema: JsonRecord | null;
  /** The last message to the model. */
  request: string;
  /** The output of each command since the last message. */
  outputs: string[];
  /** The session id of the last command, if it still runs. */
  sessionId: number | null;
}

/** Reads a request of the CLI, which has the whole conversation so far each time. */
export function readConversation(body: unknown): Conversation {
  const { input, text } = readRecord(body);
  const items = Array.isArray(input) ? input.map(readRecord) : [];
  const start = items.findLastIndex(({ type, role }) => type === "message" && role === "user");
  const outputs: string[] = [];
  let sessionId: number | null = null;
  for (const { type, output } of items.slice(start + 1)) {
    if (type !== "function_call_output") continue;
    const [head = "", ...printed] = String(output).split(/^Output:\n/m);
    const text = printed.join("Output:\n");
    if (sessionId === null) outputs.push(text);
    else outputs.push(outputs.pop() + text);
    const running = /^Process running with session ID (\d+)$/m.exec(head);
    sessionId = running ? Number(running[1]) : null;
  }
  const { schema } = readRecord(readRecord(text).format);
  return { schema: isRecord(schema) ? schema : null, request: readMessage(items[start]), outputs, sessionId };
}

function readMessage(item: JsonRecord | undefined): string {
  const content = Array.isArray(item?.content) ? item.content : [];
  return content.map((part) => readRecord(part).text).join("\n");
}
