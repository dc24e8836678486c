/*
 * Holds a replaceable list of displays and picks the one that fits a rectangle. The match is by
 * largest shared area, and by nearest centre when no display overlaps.
 */
import type { Rectangle } from "../../../../apps/desktop/src/platform/events.ts";
import type { PlatformDisplay, PlatformScreen } from "../../../../apps/desktop/src/platform/system.ts";

export interface Screens {
  screen: PlatformScreen;
  setDisplays(displays: PlatformDisplay[]): void;
}

const ONE_DISPLAY: PlatformDisplay = {
  id: 1,
  bounds: { x: 0, y: 0, width: 1920, height: 1080 },
  workArea: { x: 0, y: 0, width: 1920, height: 1080 },
};

/** The displays; the first one is the primary. */
export function createScreens(): Screens {
  let displays = [ONE_DISPLAY];
  // Needs a list that isn't empty, as `reduce` has no start value. On a tie the earlier display
  // stays.
  const best = (score: (display: PlatformDisplay) => number) =>
    displays.reduce((left, right) => (score(right) > score(left) ? right : left));
  return {
    screen: {
      getAllDisplays: () => displays,
      getPrimaryDisplay: () => displays[0]!,
      getDisplayMatching(bounds) {
        const match = best((display) => sharedArea(display.bounds, bounds));
        // Negated because `best` looks for the highest score, and here the shortest distance
        // should win.
        return sharedArea(match.bounds, bounds) > 0 ? match : best((display) => -distance(display.bounds, bounds));
      },
    },
    setDisplays(next) {
      if (!next.length) throw new Error("A computer has at least one display.");
      displays = next;
    },
  };
}

function sharedArea(a: Rectangle, b: Rectangle): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  // Rectangles apart give negative sides; without the limits, two negatives would multiply to a
  // positive area.
  return Math.max(0, width) * Math.max(0, height);
}

function distance(a: Rectangle, b: Rectangle): number {
  // Measured between the centres, not the edges.
  return Math.hypot(a.x + a.width / 2 - b.x - b.width / 2, a.y + a.height / 2 - b.y - b.height / 2);
}
