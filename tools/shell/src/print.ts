/** Prints a text only at the terminal. The console wouldn't do: the client copies its output to the log. */
export function print(text: string): void {
  process.stderr.write(`${text}\n`);
}
