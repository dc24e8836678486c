export interface EnvelopeItem {
  /** "event", "log", "session", "attachment" and the like. */
  type: string;
  header: Record<string, unknown>;
  /** Parsed JSON where the item is JSON, else its text. */
  payload: unknown;
}

const LINE_FEED = 0x0a;

/** An envelope is a header line, then a header line and a payload per item. A payload without a length is one line. */
export function parseEnvelope(body: Buffer): { header: Record<string, unknown>; items: EnvelopeItem[] } {
  let position = 0;
  const header = readHeader();
  const items: EnvelopeItem[] = [];
  while (position < body.length) {
    const itemHeader = readHeader();
    const payload = readPayload(itemHeader.length);
    items.push({ type: String(itemHeader.type), header: itemHeader, payload: parsePayload(payload) });
  }
  return { header, items };

  function readHeader(): Record<string, unknown> {
    return JSON.parse(readPayload(undefined)) as Record<string, unknown>;
  }

  function readPayload(length: unknown): string {
    const lineEnd = body.indexOf(LINE_FEED, position);
    const end = typeof length === "number" ? position + length : lineEnd < 0 ? body.length : lineEnd;
    const text = body.toString("utf8", position, end);
    position = end + 1;
    return text;
  }
}

function parsePayload(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
