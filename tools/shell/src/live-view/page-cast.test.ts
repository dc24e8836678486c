/*
 * Plays Chromium for the page cast with an event emitter and fake timers. Each start of the
 * screencast raises the session id and sends one picture at once, with its width as the data. The
 * tests move the time on and look at what the spectator was shown.
 */
import { EventEmitter } from "node:events";
import { afterEach, expect, test, vi } from "vitest";
import type { PageChannel } from "../browser/chromium/page-channel.ts";
import { createPageCast } from "./page-cast.ts";

afterEach(() => vi.useRealTimers());

function startCast() {
  vi.useFakeTimers();
  const chromium = new EventEmitter();
  let sessionId = 0;
  const takePicture = (deviceWidth = 800) => {
    const data = Buffer.from(String(deviceWidth)).toString("base64");
    chromium.emit("Page.screencastFrame", { data, metadata: { deviceWidth }, sessionId });
  };
  const post = vi.fn((method: string) => {
    if (method !== "Page.startScreencast") return;
    sessionId++;
    takePicture();
  });
  const spectator = { show: vi.fn() };
  const cast = createPageCast({ on: chromium.on.bind(chromium), post } as unknown as PageChannel);
  cast.join(spectator);
  return { cast, spectator, takePicture };
}

test("a page at rest sends nothing more, however long its pictures take", () => {
  const { cast, spectator, takePicture } = startCast();
  takePicture();

  // The first two pictures fill the spectator's queue. The restart after the rest brings the
  // third, which the first noteDrawn shows.
  for (let second = 0; second < 20; second++) {
    vi.advanceTimersByTime(1_000);
    cast.noteDrawn(spectator);
  }
  // The third picture shows the page's final state.
  expect(spectator.show).toHaveBeenCalledTimes(3);
});

test("a page is shown in its last size, even if Chromium has skipped that picture", () => {
  const { cast, spectator, takePicture } = startCast();
  const settle = () => {
    cast.noteDrawn(spectator);
    vi.advanceTimersByTime(1_000);
  };
  settle();
  // The restart 300 ms later sends the default 800 again, so 900 stands for a size that is already
  // outdated.
  takePicture(900);
  settle();
  expect(spectator.show).toHaveBeenLastCalledWith(Buffer.from("800"));
});
