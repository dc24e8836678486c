import type { Rectangle } from "../platform/events.ts";

export const MAX_HEIGHT = 760;
const MARGIN = 16;
const TOP_OFFSET = 72;

export interface QuestionSize {
  width: number;
  height: number;
}

export interface QuestionPlace extends QuestionSize {
  /** The window's top left corner; missing if the system chooses the place. */
  corner?: { x: number; y: number };
}

/** The size and place of a question's window: over `parent`, if there is one. */
export function placeQuestion(size: QuestionSize, parent?: Rectangle): QuestionPlace {
  if (!parent) return { width: size.width, height: Math.min(size.height, MAX_HEIGHT) };
  const width = Math.min(size.width, parent.width - 2 * MARGIN);
  const height = Math.min(size.height, parent.height - TOP_OFFSET - MARGIN);
  return { width, height, corner: { x: Math.round(parent.x + (parent.width - width) / 2), y: parent.y + TOP_OFFSET } };
}
