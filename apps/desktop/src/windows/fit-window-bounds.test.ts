import { expect, test } from "vitest";
import type { Rectangle } from "../platform/events.ts";
import { constrainMainWindowBounds } from "./fit-window-bounds.ts";
import { openTestClient, settle } from "./testing/open-test-client.ts";
import { useFakeTime } from "./testing/use-fake-time.ts";

useFakeTime();

const rect = ([x, y, width, height]: number[]) => ({ x, y, width, height }) as Rectangle;
const display = (bounds: number[], workArea = bounds) => ({ id: 1, bounds: rect(bounds), workArea: rect(workArea) });

const laptop = display([0, 0, 1920, 1080], [0, 0, 1920, 1040]);
const left = display([-1000, 0, 1000, 1000]);
const right = display([0, 0, 1000, 1000]);
const farRight = display([5000, 0, 1000, 1000]);

test.each([
  ["their display is gone", [2000, 100, 1200, 800], [1920, 0, 2560, 1440], [laptop], [720, 100, 1200, 800]],
  [
    "larger than the screen",
    [100, 50, 1600, 980],
    null,
    [display([0, 0, 1440, 900], [0, 25, 1440, 875])],
    [0, 25, 1440, 875],
  ],
  ["not high enough, and narrow", [10, 10, 300, 500], null, [laptop], [10, 10, 300, 720]],
  ["on a very low screen", [0, 0, 800, 500], null, [display([0, 0, 1000, 600])], [0, 0, 800, 600]],
  ["half on each of two displays", [-400, 0, 800, 800], null, [right, left], [0, 0, 800, 800]],
  [
    "outside all displays: moves to the former one",
    [9000, 0, 800, 800],
    [-900, 0, 1000, 1000],
    [right, left],
    [-800, 0, 800, 800],
  ],
  ["outside all displays: moves to the nearest one", [4200, 0, 700, 800], null, [right, farRight], [5000, 0, 700, 800]],
  ["no usable display", [9000, 0, 800, 100], null, [display([0, 0, 0, 0])], [9000, 0, 800, 100]],
])("remembered bounds are fitted to the displays: %s", (_name, bounds, displayBounds, displays, expected) => {
  expect(
    constrainMainWindowBounds({ bounds: rect(bounds), displayBounds: displayBounds && rect(displayBounds), displays }),
  ).toEqual(rect(expected));
});

test.each([
  [600, 600],
  [980, 720],
])("a window that opens %d high never gets lower than %d", async (height, minHeight) => {
  const load = () => ({ bounds: { width: 1000, height }, isMaximized: false, isFullScreen: false });
  const client = openTestClient({ mainWindowStateStore: { load, manage: () => {} } });
  client.runtime.createMainWindow();
  await settle();
  expect(client.mainWindow().options).toMatchObject({ height, minHeight });
});
