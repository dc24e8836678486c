/** The families to choose from. The selected one comes last when the computer doesn't list it. */
export function listFontFamilyOptions(available: readonly string[], selected: string): string[] {
  const distinct = new Map<string, string>();
  for (const family of [...available, selected].map((name) => name.trim())) {
    const key = family.toLowerCase();
    if (family && !distinct.has(key)) distinct.set(key, family);
  }
  return [...distinct.values()];
}
