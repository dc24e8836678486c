/*
 * Checks where the approval card goes for a given message box and window, and how its height is
 * cut to fit.
 */
import { expect, test } from "vitest";
import { placeAbove } from "./composer-anchor.ts";
import { placeCard } from "./place-card.ts";

const content = { x: 100, y: 50, width: 1200, height: 800 };
const box = { left: 300, top: 600, width: 700 };

// In the first row the lower edge is 50 + 600 - 12 = 638 and the room 588 - 16 = 572. A top of 228
// leaves exactly the minimum of 200, and 227 is too little.
test.each([
  [box, content, 1, { x: 400, bottom: 638, width: 700, room: 572 }],
  [box, content, 1.25, { x: 409, bottom: 788, width: 875, room: 722 }],
  [{ ...box, width: 300 }, content, 1, { x: 400, width: 360 }],
  [{ ...box, left: -50, width: 1200 }, content, 1, { x: 116, width: 960 }],
  [box, { ...content, width: 380 }, 1, { x: 116, width: 348 }],
  [{ ...box, top: 228 }, content, 1, { room: 200 }],
  [{ ...box, top: 227 }, content, 1, null],
  [{ ...box, top: 1e6 }, content, 1, null],
  [{ ...box, left: "300" }, content, 1, null],
  [{ ...box, top: Number.NaN }, content, 1, null],
  [undefined, content, 1, null],
])("the card stands above the message box if there is room: %o", (given, window, zoomFactor, expected) => {
  const anchor = placeAbove(given, window, zoomFactor);
  if (expected) expect(anchor).toMatchObject(expected);
  else expect(anchor).toBeNull();
});

test("the card is never higher than the room that it has", () => {
  const anchor = placeAbove({ ...box, top: 300 }, content, 1);
  // The room is 300 - 12 - 16 = 272, and 338 - 272 puts the top at 66. Without an anchor the card
  // goes to the corner.
  expect(placeCard({ width: 700, height: 2_000 }, anchor, content)).toEqual({
    ...{ width: 700, height: 272 },
    corner: { x: 400, y: 66 },
  });
  expect(placeCard({ width: 380, height: 2_000 }, null, content)).toEqual({
    ...{ width: 380, height: 688 },
    corner: { x: 904, y: 146 },
  });
});
