const KEY = "drafts";
const WRITE_MS = 1_000;
let drafts: Record<string, string> = JSON.parse(localStorage.getItem(KEY) ?? "{}");
let writing: ReturnType<typeof setTimeout> | null = null;

/** What people typed and did not send yet. */
export const readDraft = (id: string): string => drafts[id] ?? "";

export function saveDraft(id: string, text: string): void {
  const { [id]: _, ...others } = drafts;
  drafts = text ? { ...others, [id]: text } : others;
  // Writes soon, as a crash comes without warning, but not at every key.
  writing ??= setTimeout(flushDrafts, WRITE_MS);
}

/** Writes the drafts at once. Call it before the page closes. */
export function flushDrafts(): boolean {
  if (writing) clearTimeout(writing);
  writing = null;
  localStorage.setItem(KEY, JSON.stringify(drafts));
  return true;
}
