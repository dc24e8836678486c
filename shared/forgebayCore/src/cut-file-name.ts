/** The longest name that file systems take. */
export const LONGEST_FILE_NAME_BYTES = 255;

/** As much of the name as fits, without a character that would be cut in two. */
export function cutFileName(name: string, maxBytes = LONGEST_FILE_NAME_BYTES): string {
  // With `stream`, the decoder leaves out a character that was cut in two.
  return new TextDecoder().decode(Buffer.from(name).subarray(0, maxBytes), { stream: true });
}
