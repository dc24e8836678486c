/** The text that tells the user why a request failed. */
export function failureText(error: unknown, fallback: string): string {
  const message = error instanceof Error ? error.message : "";
  if (/no space left on device/.test(message)) {
    return "The disk is full, so this isn't saved. Free some space, then change it again.";
  }
  // Electron puts the channel's name before the main process's own message.
  return message.replace(/^Error invoking remote method '[^']*': (\w*Error: )?/, "") || fallback;
}
