/** A line of the client's log, with the object that may follow over several lines. */
const MESSAGE = /^\[[\w-]+\] [^\n]*(?:(?<=\{)\n(?: [^\n]*\n)*\})?\n/gm;

/** A message that isn't printed: it comes on any busy computer now and then. */
const ONLY_LOGGED = /^\[desktop-main\] main thread stall detected/;

/**
 * Removes log messages that the client repeats, as it does while it waits for its service: messages that differ only in
 * their numbers are printed once. Everything else stays.
 */
export function createTellOnce(): (output: string) => string {
  const told = new Set<string>();
  return (output) =>
    output.replace(MESSAGE, (message) => {
      const gist = message.replace(/\d+/g, "0");
      if (told.has(gist) || ONLY_LOGGED.test(message)) return "";
      told.add(gist);
      return message;
    });
}
