import { TIMED_OUT, within } from "@orvane/forgebay-core/time-limit";
import type { Rectangle } from "../../platform/events.ts";
import type { PlatformWindow } from "../../platform/windows.ts";

/** The place above the message box in the main window, in whole points of the screen. */
export interface ComposerAnchor {
  x: number;
  /** The card's lower edge. */
  bottom: number;
  width: number;
  /** How high the card may be there. */
  room: number;
}

export const CARD_MARGIN = 16;
const CARD_GAP_ABOVE_COMPOSER = 12;
// In CSS pixels, so that these limits grow with the page's zoom: larger text needs more room.
const CARD_MIN_WIDTH = 360;
const CARD_MAX_WIDTH = 960;
const CARD_MIN_ROOM = 200;
/** How long to wait for the page's answer: while it loads or hangs, none comes. */
const PATIENCE_MS = 1_000;

const COMPOSER_SCRIPT = `(${findComposer})()`;

/** Null when no message box is in sight with room above it, `TIMED_OUT` when the page is busy. */
export async function readComposerAnchor(parent: PlatformWindow): Promise<ComposerAnchor | null | typeof TIMED_OUT> {
  try {
    const box = await within(parent.webContents.executeJavaScript(COMPOSER_SCRIPT), PATIENCE_MS);
    return box === TIMED_OUT ? box : placeAbove(box, parent.getContentBounds(), parent.webContents.zoomFactor);
  } catch {
    return null;
  }
}

/** The page reports the box, so it isn't trusted: it can only move the card within the window. */
export function placeAbove(box: unknown, content: Rectangle, zoomFactor: number): ComposerAnchor | null {
  const { left, top, width } = (box ?? {}) as Record<string, unknown>;
  if (!isFiniteNumber(left) || !isFiniteNumber(top) || !isFiniteNumber(width)) return null;
  const bottom = top * zoomFactor - CARD_GAP_ABOVE_COMPOSER;
  const room = bottom - CARD_MARGIN;
  if (room < CARD_MIN_ROOM * zoomFactor || bottom > content.height) return null;

  const widest = Math.min(Math.round(CARD_MAX_WIDTH * zoomFactor), content.width - 2 * CARD_MARGIN);
  const cardWidth = Math.min(Math.round(Math.max(width, CARD_MIN_WIDTH) * zoomFactor), widest);
  const rightmost = content.x + content.width - CARD_MARGIN - cardWidth;
  const x = Math.min(Math.max(content.x + left * zoomFactor, content.x + CARD_MARGIN), rightmost);
  return {
    x: Math.round(x),
    bottom: Math.round(content.y + bottom),
    width: cardWidth,
    room: Math.round(room),
  };
}

function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

/** Runs in the main window's page: the widest message box that can be seen whole. */
function findComposer(): { left: number; top: number; width: number } | undefined {
  const [widest] = [...document.querySelectorAll("[data-desktop-composer]")]
    .map((box) => box.getBoundingClientRect())
    .filter(({ bottom, height, top, width }) => width > 0 && height > 0 && top > 0 && bottom <= innerHeight + 1)
    .sort((one, other) => other.width - one.width);
  return widest && { left: widest.left, top: widest.top, width: widest.width };
}
