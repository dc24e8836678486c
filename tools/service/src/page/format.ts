/**
 * Turns times, states and errors into short texts for the page. Nothing here keeps state: results
 * depend on the arguments, the clock and, for `clock`, the local time zone. The three tables map
 * codes to labels, while `describeFailure` tries its patterns on an already unwrapped message.
 */
const MINUTE = 60_000;

/** How long ago, as short as a side bar wants it. */
export function ago(at: number, now = Date.now()): string {
  // Rounds at each step: 89 minutes give "1 h", 90 give "2 h", and 1,439 still give "24 h". A time
  // in the future gives "now".
  const minutes = Math.round((now - at) / MINUTE);
  if (minutes < 1) return "now";
  if (minutes < 60) return `${minutes} min`;
  if (minutes < 60 * 24) return `${Math.round(minutes / 60)} h`;
  return `${Math.round(minutes / 60 / 24)} d`;
}

export function clock(at: number, withSeconds = false): string {
  return new Date(at).toLocaleTimeString("en-GB", {
    hour: "2-digit",
    minute: "2-digit",
    second: withSeconds ? "2-digit" : undefined,
  });
}

export const POWER_TEXTS = { running: "Running", sleeping: "Asleep", waking: "Waking up" };
export const AGENT_NAMES = { codex: "Codex", claude: "Claude" };
export const STATUS_TEXTS = { working: "Working", waiting: "Needs you", ready: "Done" };

const MEANINGS: readonly (readonly [message: RegExp, meaning: string])[] = [
  [
    /^Convex request timed out|^fetch failed|^Failed to fetch/,
    "Orvane can’t be reached. Check your connection, then try again.",
  ],
  [/no space left on device/, "This computer’s disk is full. Free some space, then try again."],
];

/** What went wrong, without what the client's shell and the backend's library put around it. */
export function describeFailure(error: unknown): string {
  // Must come first, because patterns anchored with `^` would miss a message that still has this
  // prefix.
  const message = (error instanceof Error ? error.message : String(error)).replace(
    /^Error invoking remote method '[^']*': (?:\w*Error: )?/,
    "",
  );
  const [, meaning] = MEANINGS.find(([pattern]) => pattern.test(message)) ?? [];
  if (meaning) return meaning;
  // The `s` flag lets the text span several lines. A message without the bracketed prefix comes
  // back whole.
  return /^\[CONVEX [^\]]*\] (.*?)(?:\s+Called by client)?$/s.exec(message)?.[1] ?? message;
}
