/** Turns any text into a safe name for one file or folder. */
export function safeName(text: string): string {
  const name = text.replace(/[^\w.-]+/g, "-").match(/[^-](?:.*[^-])?/)?.[0];
  return name && name !== "." && name !== ".." ? name : "item";
}
