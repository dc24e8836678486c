import type { Rectangle } from "../platform/events.ts";
import type { PlatformWindow } from "../platform/windows.ts";

/** Converts bounds in a page, which may be zoomed, to the window's pixels, and keeps them within its content area. */
export function clampBoundsToWindow(
  bounds: Rectangle,
  window: Pick<PlatformWindow, "getContentBounds"> & { webContents: { zoomFactor: number } },
): Rectangle {
  const { zoomFactor } = window.webContents;
  const content = window.getContentBounds();
  const fit = (pixels: number, room: number) => Math.min(Math.max(Math.round(pixels * zoomFactor), 0), room);
  const x = fit(bounds.x, content.width);
  const y = fit(bounds.y, content.height);
  return { x, y, width: fit(bounds.width, content.width - x), height: fit(bounds.height, content.height - y) };
}
