/** More than that no file system takes for a name. */
export const LONGEST_FILE_NAME_BYTES = 255;

/** As much of the name as fits, without a character that would be cut in two. */
export function cutFileName(name: string, maxBytes = LONGEST_FILE_NAME_BYTES): string {
  // Told that more is to come, the decoder keeps back the piece of a character.
  return new TextDecoder().decode(Buffer.from(name).subarray(0, maxBytes), { stream: true });
}
