/** What a failed request says to the user. */
export function failureText(error: unknown, fallback: string): string {
  const message = error instanceof Error ? error.message : "";
  if (/no space left on device/.test(message)) {
    return "The disk is full, so this isn't saved. Free some space, then change it again.";
  }
  // The shell names the channel ahead of the main process's own message.
  return message.replace(/^Error invoking remote method '[^']*': (\w*Error: )?/, "") || fallback;
}
