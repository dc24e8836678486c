import { EventEmitter } from "node:events";
import { expect, test } from "vitest";
import { createLifecycle, type Lifecycle } from "./lifecycle.ts";

type Setup = (events: EventEmitter, app: Lifecycle) => void;

const quitWhenLastWindowCloses: Setup = (events, app) => events.on("window-all-closed", app.quit);

test.each<[name: string, refusals: number, setup: Setup, order: string[]]>([
  ["quits in Electron's order", 0, () => {}, ["before-quit", "close", "will-quit", "quit 0", "end"]],
  [
    "a window that first refuses to close and closes later quits the app, as if closed by hand",
    1,
    quitWhenLastWindowCloses,
    ["before-quit", "close", "window-all-closed", "before-quit", "close", "will-quit", "quit 0", "end"],
  ],
  [
    "the app quits with its last window if nothing listens to window-all-closed",
    1,
    () => {},
    ["before-quit", "close", "before-quit", "close", "will-quit", "quit 0", "end"],
  ],
  [
    "a listener of before-quit can cancel the quit",
    0,
    (events) => events.once("before-quit", (event) => event.preventDefault()),
    ["before-quit"],
  ],
  [
    "a quit that was cancelled at will-quit starts over when asked again",
    0,
    (events, app) =>
      events.once("will-quit", (event) => {
        event.preventDefault();
        // Waits until the cancelled quit is over, so that this call starts a new one instead of
        // being noted during the old one.
        setImmediate(app.quit);
      }),
    ["before-quit", "close", "will-quit", "before-quit", "close", "will-quit", "quit 0", "end"],
  ],
  [
    "exit ends the app without asking its windows",
    0,
    (events, app) => events.once("before-quit", () => app.exit(3)),
    ["before-quit", "quit 3", "end"],
  ],
])("%s", async (_name, refusals, setup, order) => {
  const seen: string[] = [];
  const events = new EventEmitter();
  const app: Lifecycle = createLifecycle({
    events,
    windows: {
      async closeAll() {
        seen.push("close");
        // With one refusal, the first call returns false and lowers the count to 0; the second
        // returns true.
        if (refusals-- <= 0) return true;
        // The client saves its work, then destroys the window itself.
        queueMicrotask(app.windowAllClosed);
        // The microtask runs before the lifecycle receives this result, so the closed window is
        // first noted, then acted on.
        return false;
      },
      destroyAll() {},
    },
    isReady: () => true,
    endProcess: async () => void seen.push("end"),
  });
  const { emit } = events;
  events.emit = (name: string, ...args: unknown[]) => {
    // The lifecycle emits window-all-closed even when nobody listens, and quits if so; only a
    // heard event is recorded.
    if (name !== "window-all-closed" || events.listenerCount(name))
      seen.push(name === "quit" ? `quit ${args[1]}` : name);
    return emit.call(events, name, ...args);
  };
  setup(events, app);

  app.quit();
  // All events come within a few turns.
  for (let turn = 0; turn < 5; turn++) await new Promise(setImmediate);
  expect(seen).toEqual(order);
});
