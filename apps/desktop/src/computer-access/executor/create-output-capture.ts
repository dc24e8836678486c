import { StringDecoder } from "node:string_decoder";
import { createByteStore } from "./create-byte-store.ts";
import { fitUtf8 } from "./fit-utf8.ts";

/** How much output the agent gets with the result. */
export const COMPUTER_ACCESS_INLINE_OUTPUT_BYTES = 65_536;
/** How much output the service keeps for the agent to look up. */
export const COMPUTER_ACCESS_TOTAL_OUTPUT_BYTES = 5_242_880;

const TRUNCATION_MARKER = Buffer.from("\n[Output truncated at 5 MB.]\n");
const FULL_CAPTURE_BYTES = COMPUTER_ACCESS_TOTAL_OUTPUT_BYTES - TRUNCATION_MARKER.length;

export interface CapturedOutput {
  stdout: string;
  stderr: string;
  /** Whether even `fullOutput` is cut. */
  truncated: boolean;
  outputBytes: number;
  /** The output of both streams, up to 5 MB. Null if `stdout` and `stderr` already have everything. */
  fullOutput: Buffer | null;
}

/** Keeps the beginning of a command's output, and counts the rest. */
export function createOutputCapture() {
  const full = createByteStore(FULL_CAPTURE_BYTES);
  const inline = { stdout: createInlineText(), stderr: createInlineText() };
  let inlineRoom = COMPUTER_ACCESS_INLINE_OUTPUT_BYTES;
  let outputBytes = 0;

  return {
    add(stream: "stderr" | "stdout", chunk: Uint8Array): void {
      outputBytes += chunk.length;
      full.add(chunk);
      inlineRoom -= inline[stream].add(chunk, inlineRoom);
    },

    /** Appends `lastWords` to standard error, even if output must be cut to make room. */
    read(lastWords = ""): CapturedOutput {
      const room = COMPUTER_ACCESS_INLINE_OUTPUT_BYTES - lastWords.length;
      const texts = { stdout: inline.stdout.read(), stderr: inline.stderr.read() };
      const stdout = fitUtf8(texts.stdout, room);
      const stderr = fitUtf8(texts.stderr, room - Buffer.byteLength(stdout));
      // Invalid UTF-8 grows when it is decoded: even output below the inline limit can become too long.
      const lacksText = stdout !== texts.stdout || stderr !== texts.stderr;
      const truncated = outputBytes > FULL_CAPTURE_BYTES;
      const hasMore = lacksText || outputBytes > COMPUTER_ACCESS_INLINE_OUTPUT_BYTES;
      const fullOutput = hasMore ? Buffer.concat([full.read(), ...(truncated ? [TRUNCATION_MARKER] : [])]) : null;
      return { stdout, stderr: stderr + lastWords, truncated, outputBytes, fullOutput };
    },
  };
}

function createInlineText() {
  const store = createByteStore(COMPUTER_ACCESS_INLINE_OUTPUT_BYTES);
  let isCut = false;
  return {
    add(chunk: Uint8Array, room: number): number {
      const kept = store.add(chunk, room);
      isCut ||= kept < chunk.length;
      return kept;
    },
    // The decoder leaves out a character that was cut in half.
    read: () => (isCut ? new StringDecoder("utf8").write(store.read()) : store.read().toString()),
  };
}
