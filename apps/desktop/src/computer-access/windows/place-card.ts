import type { Rectangle } from "../../platform/events.ts";
import type { QuestionPlace, QuestionSize } from "../../question-windows/place-question.ts";
import { CARD_MARGIN, type ComposerAnchor } from "./composer-anchor.ts";

/** Leaves the title bar and the page's header clear. */
const CARD_TOP_OFFSET = 96;

/** The approval card: above the message box, or else in the main window's upper right corner. */
export function placeCard(size: QuestionSize, anchor: ComposerAnchor | null, parent: Rectangle): QuestionPlace {
  const { width } = size;
  const height = Math.min(size.height, anchor?.room ?? parent.height - CARD_TOP_OFFSET - CARD_MARGIN);
  const corner = anchor
    ? { x: anchor.x, y: anchor.bottom - height }
    : { x: parent.x + parent.width - CARD_MARGIN - width, y: parent.y + CARD_TOP_OFFSET };
  return { width, height, corner: { x: Math.round(corner.x), y: Math.round(corner.y) } };
}
