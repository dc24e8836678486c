export type SelectedAlias = ReturnType<typeof createSelectedAlias>;

/** Which machine the page shows, by its alias. */
export function createSelectedAlias({ onChange }: { onChange(alias: string | null): void }) {
  let selected: string | null = null;
  return {
    getSelectedAlias: () => selected,
    setSelectedAlias,
    syncSelectedAliasFromUrl: (url: string) => setSelectedAlias(resolveSelectedAliasFromUrl(url)),
  };

  function setSelectedAlias(alias: string | null): void {
    const next = alias?.trim() || null;
    if (next === selected) return;
    selected = next;
    onChange(next);
  }
}

/** The machine alias that a main-window URL selects. */
export function resolveSelectedAliasFromUrl(url: unknown): string | null {
  if (typeof url !== "string" || !URL.canParse(url)) return null;
  return new URL(url).searchParams.get("box")?.trim() || null;
}
