const KEY = "drafts";
let drafts: Record<string, string> = JSON.parse(localStorage.getItem(KEY) ?? "{}");

/** What people typed and did not send yet. */
export const readDraft = (id: string): string => drafts[id] ?? "";

export function saveDraft(id: string, text: string): void {
  const { [id]: _, ...others } = drafts;
  drafts = text ? { ...others, [id]: text } : others;
}

/** Typing is written down when the page is about to go, not at every key. */
export function flushDrafts(): boolean {
  localStorage.setItem(KEY, JSON.stringify(drafts));
  return true;
}
