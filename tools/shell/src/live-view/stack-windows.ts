import type { Window } from "../browser/window/window.ts";

/**
 * Returns the visible windows from the bottom to the top. The window in use is on top, but below floating ones. A
 * window's children stand right above it, and bring it up with them.
 */
export function stackWindows(all: Window[], before: Window[]): Window[] {
  const seen = all.filter((window) => window.isVisible());
  const height = (window: Window) => {
    if (isInUse(window)) return before.length + 1;
    // New ones come up on top of those that were there.
    return before.includes(window) ? before.indexOf(window) : before.length;
  };
  const isInUse = (window: Window): boolean =>
    window.isFocused() || seen.some((other) => other.abilities().parent === window.id && isInUse(other));
  const floats = (window: Window) => Number(window.abilities().floating);
  const sorted = seen.toSorted((a, b) => floats(a) - floats(b) || height(a) - height(b));
  const ownerOf = (window: Window) => sorted.find(({ id }) => id === window.abilities().parent);
  return sorted.filter((window) => !ownerOf(window)).flatMap(withOwned);

  function withOwned(window: Window): Window[] {
    return [window, ...sorted.filter((other) => ownerOf(other) === window).flatMap(withOwned)];
  }
}
