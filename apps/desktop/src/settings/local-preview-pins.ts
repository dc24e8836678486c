/*
 * Turns stored, untyped JSON into a list of pins that the rest of the program can rely on. Each
 * entry is read on its own, so an unusable one is dropped while its neighbours stay, and input
 * that isn't an array gives an empty list.
 */
import { type JsonRecord, readRecord, readText } from "@orvane/forgebay-core/read-value";

/** A machine with stable local addresses, one for each of its `ports`. */
export interface LocalPreviewPin {
  alias: string;
  computeProvider: "e2b";
  executionInstanceId: string;
  projectFingerprint: string;
  /** The account that the addresses belong to; missing in older settings files. */
  userId?: string;
  wakeOnRequest: boolean;
  /** Ascending. */
  ports: number[];
}

export function normalizeDesktopLocalPreviewPins(value: unknown): LocalPreviewPin[] {
  const pins = new Map<string, LocalPreviewPin>();
  for (const entry of Array.isArray(value) ? value : []) {
    const pin = readPin(readRecord(entry));
    // The same machine under the same account counts once, and a later entry replaces an earlier
    // one. The NUL separator keeps pairs such as "a", "bc" and "ab", "c" apart.
    if (pin) pins.set([pin.projectFingerprint, pin.executionInstanceId, pin.userId].join("\0"), pin);
  }
  return [...pins.values()];
}

function readPin(entry: JsonRecord): LocalPreviewPin | null {
  const alias = readText(entry.alias);
  const executionInstanceId = readText(entry.executionInstanceId);
  const projectFingerprint = readText(entry.projectFingerprint);
  const userId = readText(entry.userId);
  const ports = readPorts(entry.ports);
  if (entry.computeProvider !== "e2b" || !alias || !executionInstanceId || !projectFingerprint || !ports.length) {
    return null;
  }
  return {
    alias,
    computeProvider: "e2b",
    executionInstanceId,
    projectFingerprint,
    ...(userId && { userId }),
    wakeOnRequest: entry.wakeOnRequest === true,
    ports,
  };
}

function readPorts(value: unknown): number[] {
  const ports = (Array.isArray(value) ? value : []).map(Number);
  // Unusable ports are dropped one by one: ["3000", 80, 3000] gives [3000]. A pin left without any
  // port is refused by the caller.
  const valid = ports.filter((port) => Number.isInteger(port) && port >= 1024 && port <= 65_535);
  return [...new Set(valid)].sort((left, right) => left - right);
}
