import type { Rectangle } from "../platform/events.ts";

export const MAX_HEIGHT = 760;
const MARGIN = 16;
const TOP_OFFSET = 72;

export interface QuestionSize {
  width: number;
  height: number;
}

export interface QuestionPlace extends QuestionSize {
  /** Missing where the system decides. */
  corner?: { x: number; y: number };
}

/** A question's window: over the main window when that is in use. */
export function placeQuestion(size: QuestionSize, parent?: Rectangle): QuestionPlace {
  if (!parent) return { width: size.width, height: Math.min(size.height, MAX_HEIGHT) };
  const width = Math.min(size.width, parent.width - 2 * MARGIN);
  const height = Math.min(size.height, parent.height - TOP_OFFSET - MARGIN);
  return { width, height, corner: { x: Math.round(parent.x + (parent.width - width) / 2), y: parent.y + TOP_OFFSET } };
}
