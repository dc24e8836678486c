import type { Pausable } from "./gather-output.ts";

/** After this many bytes, the page is asked whether it has drawn them. As many more may follow before it answers. */
export const ASKED_AFTER_BYTES = 512 * 1024;
/** How long to wait for an answer. Hidden pages take long: they may draw only once a minute. */
const ANSWER_LIMIT_MS = 30_000;
/** How long to wait for the first answer. Some terminals never answer, because they don't know the question. */
const FIRST_ANSWER_LIMIT_MS = 1_000;

// Queries a mode that doesn't exist. Terminals answer once they have drawn what came before.
const QUESTION = Buffer.from("\x1b[?29741$p");
const ANSWER = "\x1b[?29741;0$y";
// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters begin and end escape sequences.
const WHOLE_SEQUENCE = /^\x1b(?:\[[ -?]*[@-~]|[\]PX^_][^\x07]*\x07|[ -/]*[0-OQ-WYZ\\`-~])/;
const HALF_CHARACTER = /(?:[\xc0-\xff]|[\xe0-\xff][\x80-\xbf]|[\xf0-\xff][\x80-\xbf]{2})$/;

export interface OutputPaceDeps {
  output: Pausable;
  /** Sends the question to the page's terminal, as if the program had written it. */
  ask(question: Buffer): void;
}

/**
 * Pauses a program's output while the page's terminal draws more slowly: the terminal discards output that piles up.
 */
export function createOutputPace({ ask, output }: OutputPaceDeps) {
  const endsWhole = followSequences();
  let unaskedBytes = 0;
  let isAsked = false;
  let hasAnswered = false;
  let timer: NodeJS.Timeout | undefined;

  return {
    /** Call it after each chunk that was sent to the page. */
    add(chunk: Buffer): void {
      const canAsk = endsWhole(chunk);
      unaskedBytes += chunk.length;
      if (unaskedBytes < ASKED_AFTER_BYTES) return;
      if (isAsked) {
        output.pause();
        timer ??= setTimeout(goOn, hasAnswered ? ANSWER_LIMIT_MS : FIRST_ANSWER_LIMIT_MS).unref();
      } else if (canAsk) {
        isAsked = true;
        unaskedBytes = 0;
        ask(QUESTION);
      }
    },
    /** Removes the page's answers from what its terminal sends, and returns the rest, which is for the program. */
    takeAnswer(typed: string): string {
      const rest = typed.replaceAll(ANSWER, "");
      if (rest !== typed) {
        hasAnswered = true;
        goOn();
      }
      return rest;
    },
    /** Resumes the output without waiting for an answer. */
    goOn,
  };

  function goOn(): void {
    clearTimeout(timer);
    timer = undefined;
    isAsked = false;
    output.resume();
  }
}

/** Tells after each chunk whether the question can follow without splitting a character or an escape sequence. */
function followSequences(): (chunk: Buffer) => boolean {
  let begun = "";
  return (chunk) => {
    const text = begun + chunk.toString("latin1");
    const last = text.slice(Math.max(0, text.lastIndexOf("\x1b")));
    // The first two characters are enough to find the sequence's end.
    begun = last.startsWith("\x1b") && !WHOLE_SEQUENCE.test(last) ? last.slice(0, 2) : "";
    return !begun && !HALF_CHARACTER.test(last);
  };
}
