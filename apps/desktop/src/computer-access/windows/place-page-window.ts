import type { Rectangle } from "../../platform/events.ts";
import { CARD_MARGIN, type ComposerAnchor } from "./composer-anchor.ts";

export const INITIAL_WIDTH = 560;
export const INITIAL_HEIGHT = 260;
export const MAX_HEIGHT = 760;
const ATTACHED_TOP_OFFSET = 72;
/** Leaves the title bar and the page's header clear. */
const CARD_TOP_OFFSET = 96;

export interface PageSize {
  width?: number;
  height?: number;
}

export interface WindowPlace {
  width: number;
  height: number;
  /** Missing where the system decides. */
  corner?: { x: number; y: number };
}

/** The approval card: above the message box, or else in the main window's upper right corner. */
export function placeCard(size: PageSize, anchor: ComposerAnchor | null, parent: Rectangle): WindowPlace {
  const limit = anchor?.room ?? parent.height - CARD_TOP_OFFSET - CARD_MARGIN;
  const { height, width } = limitSize(size, limit);
  const corner = anchor
    ? { x: anchor.x, y: anchor.bottom - height }
    : { x: parent.x + parent.width - CARD_MARGIN - width, y: parent.y + CARD_TOP_OFFSET };
  return { width, height, corner: round(corner) };
}

/** A confirmation: over the main window when that is in use. */
export function placeConfirmation(size: PageSize, parent?: Rectangle): WindowPlace {
  const limit = parent ? parent.height - ATTACHED_TOP_OFFSET - CARD_MARGIN : MAX_HEIGHT;
  const { height, width } = limitSize(size, limit);
  if (!parent) return { width, height };
  const corner = { x: parent.x + (parent.width - width) / 2, y: parent.y + ATTACHED_TOP_OFFSET };
  return { width, height, corner: round(corner) };
}

function limitSize(size: PageSize, heightLimit: number): { width: number; height: number } {
  return {
    width: size.width || INITIAL_WIDTH,
    height: Math.min(size.height || INITIAL_HEIGHT, heightLimit),
  };
}

function round({ x, y }: { x: number; y: number }): { x: number; y: number } {
  return { x: Math.round(x), y: Math.round(y) };
}
