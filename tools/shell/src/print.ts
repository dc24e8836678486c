/** For the person at the terminal. The console is the client's, which copies all of it to its log. */
export function print(text: string): void {
  process.stderr.write(`${text}\n`);
}
