import type { Rectangle } from "../../../../apps/desktop/src/platform/events.ts";
import type { Window } from "../browser/window/window.ts";

/**
 * Keeps windows within a screen that changes its size, in the same relative position. When there is room again, each
 * gets its old size back, unless somebody has moved or resized it meanwhile. A window that is larger than the screen in
 * both directions, or whose minimum size doesn't fit, is maximised.
 */
export function createWindowArranger() {
  const placed = new WeakMap<Window, { from: Rectangle; area: Rectangle; to: Rectangle }>();
  /** The bounds that windows had before they were maximised for lack of room. */
  const filling = new WeakMap<Window, Rectangle>();
  return (windows: Window[], before: Rectangle, now: Rectangle): void => {
    for (const window of windows) {
      window.followDisplay();
      const former = filling.get(window);
      if (former && window.isMaximized() && hasRoom(former, now)) {
        filling.delete(window);
        window.restore();
        window.setBounds(fitInto(former, now, now));
        continue;
      }
      // Only the client places windows without a frame.
      if (window.isMaximized() || window.isFullScreen() || !window.abilities().frame) continue;
      const bounds = window.getBounds();
      const last = placed.get(window);
      const { from, area } = last && isSame(last.to, bounds) ? last : { from: bounds, area: before };
      const isLarger = from.width > now.width && from.height > now.height;
      if (!isLarger) window.setBounds(fitInto(from, area, now));
      if ((isLarger || !hasRoom(window.getBounds(), now)) && window.abilities().maximizable) {
        filling.set(window, from);
        window.maximize();
        continue;
      }
      placed.set(window, { from, area, to: window.getBounds() });
    }
  };
}

/** Moves a restored window onto the screen. If it is too large, it gets at most 90 % of the width and height. */
export function bringIntoReach(window: Window, area: Rectangle): void {
  const bounds = window.getBounds();
  if (!hasRoom(bounds, area)) {
    const width = Math.min(bounds.width, area.width * 0.9);
    const height = Math.min(bounds.height, area.height * 0.9);
    window.setBounds({ x: area.x + (area.width - width) / 2, y: area.y + (area.height - height) / 2, width, height });
  }
  // Fits the size that the window really got: a minimum size may have kept it larger.
  window.setBounds(fitInto(window.getBounds(), area, area));
}

function fitInto(bounds: Rectangle, before: Rectangle, now: Rectangle): Rectangle {
  const width = Math.min(bounds.width, now.width);
  const height = Math.min(bounds.height, now.height);
  return {
    x: now.x + Math.round(shareOf(bounds.x - before.x, before.width - bounds.width) * (now.width - width)),
    y: now.y + Math.round(shareOf(bounds.y - before.y, before.height - bounds.height) * (now.height - height)),
    width,
    height,
  };
}

function hasRoom(bounds: Rectangle, area: Rectangle): boolean {
  return bounds.width <= area.width && bounds.height <= area.height;
}

function shareOf(part: number, room: number): number {
  return room > 0 ? Math.max(0, Math.min(1, part / room)) : 0.5;
}

function isSame(a: Rectangle, b: Rectangle): boolean {
  return a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;
}
