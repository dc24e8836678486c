import type { Pausable } from "./gather-output.ts";

/** So much may be on its way to the page before it is asked how far it has come, and as much again before it answers. */
export const ASKED_AFTER_BYTES = 512 * 1024;
/** A hidden page draws once a minute at worst. */
const ANSWER_LIMIT_MS = 30_000;
/** Not every terminal knows the question. */
const FIRST_ANSWER_LIMIT_MS = 1_000;

// Whether a mode is set that no terminal has. Each says so as soon as it has drawn what came before.
const QUESTION = Buffer.from("\x1b[?29741$p");
const ANSWER = "\x1b[?29741;0$y";
// biome-ignore lint/suspicious/noControlCharactersInRegex: they begin and end what a program tells its terminal.
const WHOLE_SEQUENCE = /^\x1b(?:\[[ -?]*[@-~]|[\]PX^_][^\x07]*\x07|[ -/]*[0-OQ-WYZ\\`-~])/;
const HALF_CHARACTER = /(?:[\xc0-\xff]|[\xe0-\xff][\x80-\xbf]|[\xf0-\xff][\x80-\xbf]{2})$/;

export interface OutputPaceDeps {
  output: Pausable;
  /** Shows the page's terminal what the program hasn't written. */
  ask(question: Buffer): void;
}

/** Holds a program back while the page's terminal draws more slowly: that drops what waits too long. */
export function createOutputPace({ ask, output }: OutputPaceDeps) {
  const endsWhole = followSequences();
  let unaskedBytes = 0;
  let isAsked = false;
  let hasAnswered = false;
  let timer: NodeJS.Timeout | undefined;

  return {
    /** After each chunk that the page got. */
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
    /** Gives what is meant for the program of all that the page's terminal says. */
    takeAnswer(typed: string): string {
      const rest = typed.replaceAll(ANSWER, "");
      if (rest !== typed) {
        hasAnswered = true;
        goOn();
      }
      return rest;
    },
    /** Waits for no answer any more. */
    goOn,
  };

  function goOn(): void {
    clearTimeout(timer);
    timer = undefined;
    isAsked = false;
    output.resume();
  }
}

/** Tells after each chunk whether a question may follow, which would break a half character or control sequence. */
function followSequences(): (chunk: Buffer) => boolean {
  let begun = "";
  return (chunk) => {
    const text = begun + chunk.toString("latin1");
    const last = text.slice(Math.max(0, text.lastIndexOf("\x1b")));
    // Its first two characters tell how it ends.
    begun = last.startsWith("\x1b") && !WHOLE_SEQUENCE.test(last) ? last.slice(0, 2) : "";
    return !begun && !HALF_CHARACTER.test(last);
  };
}
