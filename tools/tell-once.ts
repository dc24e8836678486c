/** A line of the client's log, with the object that may follow over several lines. */
const MESSAGE = /^\[[\w-]+\] [^\n]*(?:(?<=\{)\n(?: [^\n]*\n)*\})?\n/gm;

/** Any busy computer is slow for a moment. */
const ONLY_LOGGED = /^\[desktop-main\] main thread stall detected/;

/**
 * Takes out what the client has logged before, as it does while it waits for its service: messages that differ only in
 * their numbers are told once. Everything else stays.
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
