import { EventEmitter } from "node:events";
import { afterEach, expect, test, vi } from "vitest";
import type { PageChannel } from "../browser/chromium/page-channel.ts";
import { createPageCast } from "./page-cast.ts";

afterEach(() => vi.useRealTimers());

test("a page at rest sends nothing more, however long its pictures take", () => {
  vi.useFakeTimers();
  const chromium = new EventEmitter();
  let sessionId = 0;
  const takePicture = () => chromium.emit("Page.screencastFrame", { data: "", metadata: {}, sessionId });
  const post = vi.fn((method: string) => {
    if (method !== "Page.startScreencast") return;
    sessionId++;
    takePicture();
  });
  const spectator = { show: vi.fn() };
  const cast = createPageCast({ on: chromium.on.bind(chromium), post } as unknown as PageChannel);
  cast.join(spectator);
  takePicture();

  for (let second = 0; second < 20; second++) {
    vi.advanceTimersByTime(1_000);
    cast.noteDrawn(spectator);
  }
  // The third shows how the page has come to rest.
  expect(spectator.show).toHaveBeenCalledTimes(3);
});
