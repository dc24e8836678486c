/** Turns a name into an identifier: lower-case words with single dashes between them. */
export function slugify(text: string): string {
  const words = text.toLowerCase().match(/[a-z0-9]+/g);
  return words?.join("-") ?? "project";
}
