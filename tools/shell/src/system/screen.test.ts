/*
 * Checks the choice of display for a window, both by overlap and by distance.
 */
import { expect, test } from "vitest";
import { createScreens } from "./screen.ts";

// The first window spans 900 to 1200: 100 wide on the left display, 200 on the right.
test.each([
  ["that is mostly on the right one", { x: 900, y: 0, width: 300, height: 100 }, 2],
  ["that is on neither, but nearer to the left one", { x: -500, y: 0, width: 100, height: 100 }, 1],
])("finds the display of a window %s", (_name, bounds, id) => {
  const { screen, setDisplays } = createScreens();
  const display = (number: number, x: number) => {
    const area = { x, y: 0, width: 1000, height: 800 };
    return { id: number, bounds: area, workArea: area };
  };
  setDisplays([display(1, 0), display(2, 1000)]);
  expect(screen.getDisplayMatching(bounds).id).toBe(id);
});
