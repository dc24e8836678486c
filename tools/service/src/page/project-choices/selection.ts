/** Ids, and whether each travels. */
export type Selection = Readonly<Record<string, boolean>>;

interface Item {
  id: string;
}

export function listChosen(items: readonly Item[], selection: Selection): string[] {
  return items.map(({ id }) => id).filter((id) => selection[id]);
}

/** Returns the selection with only the chosen ones selected among these items. Other items stay as they are. */
export function changeSelection(selection: Selection, items: readonly Item[], chosen: readonly string[]): Selection {
  const isChosen = new Set(chosen);
  return { ...selection, ...Object.fromEntries(items.map(({ id }) => [id, isChosen.has(id)])) };
}
