/**
 * Whether a pattern names the path or a folder around it. "*" stands for any part of a name, "**" for any folders, "?" for
 * one character. Takes linear steps: the libraries for this need minutes for some short patterns.
 */
export function matchesGlob(path: string, pattern: string): boolean {
  const names = (text: string) => text.replace(/\/$/, "").split("/");
  return matchSequence(names(path), [...names(pattern), "**"], "**", (name, wanted) =>
    matchSequence([...name], [...wanted], "*", (character, expected) => expected === "?" || expected === character),
  );
}

/** Each `star` in the pattern stands for any number of items. */
function matchSequence(
  items: readonly string[],
  pattern: readonly string[],
  star: string,
  fits: (item: string, wanted: string) => boolean,
): boolean {
  let [item, place] = [0, 0];
  // Where to go on when the items after the last star don't fit.
  let retry: { item: number; place: number } | null = null;
  while (item < items.length) {
    const wanted = pattern[place];
    if (wanted === star) {
      place += 1;
      retry = { item, place };
    } else if (wanted !== undefined && fits(items[item]!, wanted)) {
      item += 1;
      place += 1;
    } else if (retry) {
      retry.item += 1;
      ({ item, place } = retry);
    } else return false;
  }
  return pattern.slice(place).every((rest) => rest === star);
}
