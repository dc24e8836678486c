interface Version {
  core: number[];
  /** Empty for a release. */
  preRelease: string[];
}

/** Which of two versions is higher: 1 for the first, -1 for the second; null when either is no version. */
export function compareSemver(first: string, second: string): -1 | 0 | 1 | null {
  const a = parseVersion(first);
  const b = parseVersion(second);
  if (!a || !b) return null;
  const byCore = compareLists(a.core, b.core, compare);
  if (byCore !== 0) return byCore;
  const [isReleaseA, isReleaseB] = [a, b].map(({ preRelease }) => preRelease.length === 0);
  // A release is higher than its pre-releases.
  if (isReleaseA || isReleaseB) return compare(Number(isReleaseA), Number(isReleaseB));
  return compareLists(a.preRelease, b.preRelease, compareIdentifiers);
}

function parseVersion(text: string): Version | null {
  const match = /^v?(\d+)\.(\d+)\.(\d+)(?:-([^+]*))?(?:\+.*)?$/is.exec(text.trim());
  if (!match) return null;
  const [, major, minor, patch, preRelease] = match;
  return { core: [major, minor, patch].map(Number), preRelease: preRelease ? preRelease.split(".") : [] };
}

function compareIdentifiers(a: string, b: string): -1 | 0 | 1 {
  const [isNumberA, isNumberB] = [a, b].map((identifier) => /^\d+$/.test(identifier));
  if (isNumberA && isNumberB) return compare(Number(a), Number(b));
  if (isNumberA !== isNumberB) return isNumberA ? -1 : 1;
  return compare(a, b);
}

/** Compares pair by pair; of two lists that begin alike, the shorter is lower. */
function compareLists<Item>(a: Item[], b: Item[], compareItems: (a: Item, b: Item) => -1 | 0 | 1): -1 | 0 | 1 {
  for (let index = 0; index < Math.min(a.length, b.length); index += 1) {
    const result = compareItems(a[index]!, b[index]!);
    if (result !== 0) return result;
  }
  return compare(a.length, b.length);
}

function compare<Value extends number | string>(a: Value, b: Value): -1 | 0 | 1 {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}
