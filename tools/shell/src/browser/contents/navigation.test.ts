/*
 * Plays Chromium's page events by hand, with an emitter behind the channel, to check that
 * overlapping loads are told apart by their loader ids.
 */
import { EventEmitter } from "node:events";
import { expect, test, vi } from "vitest";
import type { PageChannel } from "../chromium/page-channel.ts";
import type { PageTarget } from "../chromium/page-targets.ts";
import { createNavigation } from "./navigation.ts";

test("a document that comes only after another load has begun doesn't end that load", async () => {
  const chromium = new EventEmitter();
  // `send` never answers here, so a load can settle only through the emitted events.
  const navigation = createNavigation({
    target: Promise.resolve({ id: "main" } as PageTarget),
    channel: { on: chromium.on.bind(chromium), post() {}, send: () => new Promise(() => {}) } as unknown as PageChannel,
    emit() {},
    onCommit() {},
  });
  // Lets the navigation learn the main frame's id from `target`. Before that, events for "main"
  // would count as another frame's.
  await null;
  const begin = (loaderId: string, url: string) =>
    chromium.emit("Page.frameStartedNavigating", {
      frameId: "main",
      loaderId,
      url,
      navigationType: "differentDocument",
    });
  const finish = (loaderId: string, url: string) => {
    chromium.emit("Page.frameNavigated", { frame: { id: "main", loaderId, url } });
    chromium.emit("Page.loadEventFired");
  };

  const [first, second] = ["http://first.example/", "http://second.example/"];
  const replaced = navigation.load(first);
  begin("1", first);
  const loaded = navigation.load(second);
  begin("2", second);
  await expect(replaced).rejects.toThrow("ERR_ABORTED");
  // Loader id "1" doesn't match the pending "2", so the second load stays pending and the load
  // event has nothing to finish.
  finish("1", first);
  const settled = vi.fn();
  loaded.then(settled, settled);
  // Promise callbacks run before this resolves, so a wrongly settled load would show.
  await new Promise(setImmediate);
  expect(settled).not.toHaveBeenCalled();
  expect(navigation.url()).toBe(second);
  finish("2", second);
  await loaded;
});
