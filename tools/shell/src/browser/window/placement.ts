/*
 * Works out where a window lies. The normal bounds are the only ones stored; those of a maximised
 * or full-screen window are asked of the display each time, so they follow a change of its size.
 * Being minimised is kept apart from the mode, so a window comes back from it as it was.
 */
import type { Rectangle } from "../../../../../apps/desktop/src/platform/events.ts";
import type { WindowOptions } from "../../../../../apps/desktop/src/platform/windows.ts";

type Mode = "full-screen" | "maximized" | "normal";

/** A window's mode and bounds, and the bounds to which it returns as a normal window. */
export interface Placement {
  readonly mode: Mode;
  readonly minimized: boolean;
  bounds(): Rectangle;
  normalBounds(): Rectangle;
  /** Moving a maximised or full-screen window makes it a normal one. */
  move(bounds: Partial<Rectangle>): void;
  setMode(mode: Mode): void;
  setMinimized(minimized: boolean): void;
}

export type DisplayAt = (bounds: Rectangle) => { bounds: Rectangle; workArea: Rectangle };

const DEFAULT_SIZE = { width: 800, height: 600 };

export function createPlacement(options: WindowOptions, displayAt: DisplayAt): Placement {
  const { minWidth = 0, minHeight = 0 } = options;
  let mode: Mode = "normal";
  /** The mode that leaving full screen goes back to. */
  let earlierMode: Mode = "normal";
  let minimized = false;
  let normal = limit(initialBounds(options, displayAt));

  return {
    get mode() {
      return mode;
    },
    get minimized() {
      return minimized;
    },
    bounds,
    normalBounds: () => ({ ...normal }),
    move: (change) => {
      // Starts from the current bounds, so moving a maximised window by `x` alone keeps its
      // maximised size.
      normal = limit({ ...bounds(), ...change });
      mode = "normal";
    },
    setMode: (next) => {
      // Full screen must not be entered twice in a row, or the mode to go back to would be lost.
      // From "maximized", entering and leaving ends in "maximized" again.
      if (next === "full-screen") earlierMode = mode;
      mode = mode === "full-screen" && next === "normal" ? earlierMode : next;
    },
    setMinimized: (next) => {
      minimized = next;
    },
  };

  function bounds(): Rectangle {
    if (mode === "normal") return { ...normal };
    const display = displayAt(normal);
    return { ...(mode === "maximized" ? display.workArea : display.bounds) };
  }

  function limit({ x, y, width, height }: Rectangle): Rectangle {
    return {
      x: Math.round(x),
      y: Math.round(y),
      width: Math.round(Math.max(width, minWidth, 1)),
      height: Math.round(Math.max(height, minHeight, 1)),
    };
  }
}

/** A window without a position opens in the middle. */
function initialBounds({ x, y, width, height }: WindowOptions, displayAt: DisplayAt): Rectangle {
  const size = { width: width ?? DEFAULT_SIZE.width, height: height ?? DEFAULT_SIZE.height };
  const { workArea } = displayAt({ x: x ?? 0, y: y ?? 0, ...size });
  // For 640 by 480 in a work area of 1920 by 1050 that starts at y 30, x is 1280 / 2 = 640 and y
  // is 30 + 570 / 2 = 315.
  return {
    x: x ?? workArea.x + (workArea.width - size.width) / 2,
    y: y ?? workArea.y + (workArea.height - size.height) / 2,
    ...size,
  };
}
