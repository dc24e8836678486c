import { readRecord } from "@orvane/forgebay-core/read-value";
import type { Rectangle } from "../platform/events.ts";
import type { PlatformDisplay } from "../platform/system.ts";

export const MAIN_WINDOW_MIN_HEIGHT = 720;

type Display = Pick<PlatformDisplay, "bounds" | "workArea">;

/** Moves and shrinks remembered bounds so that the window lies wholly inside the work area of one display. */
export function constrainMainWindowBounds({
  bounds,
  displayBounds = null,
  displays,
  minHeight = MAIN_WINDOW_MIN_HEIGHT,
}: {
  bounds: Rectangle;
  /** The display that the window was on when its bounds were remembered. */
  displayBounds?: Rectangle | null;
  displays: readonly Display[];
  minHeight?: number;
}): Rectangle {
  const usable = displays.filter((display) => isValidBounds(display.bounds) && isValidBounds(display.workArea));
  if (usable.length === 0) return copyBounds(bounds);

  const { workArea } = chooseDisplay(bounds, displayBounds, usable);
  const width = Math.min(bounds.width, workArea.width);
  const height = Math.min(Math.max(bounds.height, minHeight), workArea.height);
  return {
    x: clamp(bounds.x, workArea.x, workArea.x + workArea.width - width),
    y: clamp(bounds.y, workArea.y, workArea.y + workArea.height - height),
    width,
    height,
  };
}

export function isValidBounds(value: unknown): value is Rectangle {
  const { x, y, width, height } = readRecord(value);
  return [x, y, width, height].every(Number.isInteger) && (width as number) > 0 && (height as number) > 0;
}

export function copyBounds({ x, y, width, height }: Rectangle): Rectangle {
  return { x, y, width, height };
}

function chooseDisplay(bounds: Rectangle, displayBounds: Rectangle | null, displays: readonly Display[]): Display {
  const overlapping = firstWithMost(displays, (display) => intersectionArea(bounds, display.workArea));
  if (intersectionArea(bounds, overlapping.workArea) > 0) return overlapping;

  if (displayBounds) {
    const formerDisplay = firstWithMost(displays, (display) => intersectionArea(displayBounds, display.bounds));
    if (intersectionArea(displayBounds, formerDisplay.bounds) > 0) return formerDisplay;
  }

  const reference = displayBounds ?? bounds;
  const x = reference.x + reference.width / 2;
  const y = reference.y + reference.height / 2;
  return firstWithMost(displays, ({ workArea }) => {
    const dx = x - clamp(x, workArea.x, workArea.x + workArea.width);
    const dy = y - clamp(y, workArea.y, workArea.y + workArea.height);
    return -(dx * dx + dy * dy);
  });
}

function firstWithMost(displays: readonly Display[], score: (display: Display) => number): Display {
  return displays.reduce((best, display) => (score(display) > score(best) ? display : best));
}

function intersectionArea(a: Rectangle, b: Rectangle): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return Math.max(0, width) * Math.max(0, height);
}

function clamp(value: number, least: number, most: number): number {
  return Math.max(least, Math.min(value, most));
}
