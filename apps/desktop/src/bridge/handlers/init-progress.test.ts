/*
 * Follows init progress from a fake service through the bridge to a page. The fake leaves a
 * subscription pending until the test opens it, which makes room for events that happen in
 * between. `live` holds the subscriptions that are open at the service, so its size shows whether
 * one was left behind. Some tests use the page's own client; others call the channels directly, to
 * choose the subscription id themselves.
 */
import { expect, test, vi } from "vitest";
import type { SubscribeInitProgress } from "../components/control-plane-client.ts";
import { openBridge } from "../testing/open-bridge.ts";

const job = { jobId: "j", projectFingerprint: "f", projectId: "p" };

/** The service's live subscriptions. A subscription opens only when the test calls `open`. */
function openProgress({ currentValue }: { currentValue?: unknown } = {}) {
  // Holds the objects that the bridge passed to the service, so a test can play the service by
  // calling their `onUpdate` and `onError`.
  const live = new Set<Parameters<SubscribeInitProgress>[0]>();
  const waiting: (() => void)[] = [];
  const subscribeDesktopInitJobProgress: SubscribeInitProgress = (subscription) => {
    const { promise, resolve } = Promise.withResolvers<Awaited<ReturnType<SubscribeInitProgress>>>();
    // The subscription goes live and the promise resolves in one step, as if the service had just
    // answered.
    waiting.push(() => {
      live.add(subscription);
      resolve({ getCurrentValue: () => currentValue, unsubscribe: () => live.delete(subscription) });
    });
    return promise;
  };
  const bridge = openBridge({ components: { controlPlaneClient: { subscribeDesktopInitJobProgress } } });
  const ipc = bridge.ipcOf(bridge.page);
  return {
    ...bridge,
    live,
    subscribe: (subscriptionId: string) => ipc.invoke("desktop-init:subscribe-progress", { ...job, subscriptionId }),
    unsubscribe: (subscriptionId: string) => ipc.invoke("desktop-init:unsubscribe-progress", { subscriptionId }),
    async open() {
      // The page's request takes a while to arrive, so this waits until the service has been
      // asked. `splice(0)` empties the queue, so a later `open` doesn't answer the same request
      // twice.
      await vi.waitFor(() => expect(waiting).not.toHaveLength(0));
      for (const answer of waiting.splice(0)) answer();
    },
  };
}

test("a page gets its job's progress until it unsubscribes", async () => {
  const { live, load, open, page } = openProgress({ currentValue: null });
  const heard: unknown[] = [];
  const stop = load().desktopInit.subscribeProgress(job, (progress) => heard.push(progress));
  await open();
  // Null is a real value and reaches the listener; only undefined stands for no progress yet.
  await vi.waitFor(() => expect(heard).toEqual([null]));

  const [subscription] = live;
  subscription!.onUpdate({ phase: "upload" });
  subscription!.onError(new Error("Offline."));
  // Carries another subscription's id, so the listener must not hear it.
  page.send("desktop-init:progress-changed", { subscriptionId: "another", progress: 5 });
  expect(heard).toEqual([null, { phase: "upload" }, { error: "Offline." }]);

  stop();
  await vi.waitFor(() => expect(live.size).toBe(0));
});

test("another site that takes the web application's place in the window gets no progress of its job", async () => {
  const { live, open, page, subscribe } = openProgress();
  const subscribed = subscribe("a");
  await open();
  await subscribed;
  // The test emits no `did-navigate`, so it's the refused send that has to end the subscription.
  page.mainFrame.url = "https://id.example/";
  for (const subscription of live) subscription.onUpdate({ phase: "upload" });
  expect(page.sent).toEqual([]);
  expect(live.size).toBe(0);
});

// The number is how many subscriptions should be left. `void` in the last row drops the promise on
// purpose: it settles only after `open`, so waiting for it first would hang the test.
test.each<[string, (progress: ReturnType<typeof openProgress>) => unknown, number]>([
  ["the page unsubscribes", ({ unsubscribe }) => unsubscribe("a"), 0],
  ["the page closes", ({ page }) => page.destroy(), 0],
  ["the page is reloaded", ({ page }) => page.emit("did-navigate"), 0],
  ["the page subscribes again under the same id", ({ subscribe }) => void subscribe("a"), 1],
])("if %s while it is still subscribing, no unused subscription stays open", async (_case, interrupt, left) => {
  const progress = openProgress({ currentValue: {} });
  const first = progress.subscribe("a");
  await interrupt(progress);
  await progress.open();
  // The first call still succeeds, though its subscription has been closed or replaced by now.
  await first;
  expect(progress.live.size).toBe(left);
  // Each subscription that is left sends its current value once; one that has ended sends nothing.
  expect(progress.page.sent).toHaveLength(left);
  // An ended subscription must take its listeners off the page, or they would pile up.
  expect(progress.page.listenerCount("destroyed")).toBe(left);
});

// The blank project id is refused by the check. `subscribeProgress` hands back a stop function and
// no promise, so the error has to come through the listener.
test("the listener is told why there is no progress", async () => {
  const listener = vi.fn();
  openBridge()
    .load()
    .desktopInit.subscribeProgress({ ...job, projectId: " " }, listener);
  await vi.waitFor(() => expect(listener).toHaveBeenCalled());
  expect(listener.mock.calls[0]![0].error).toContain("Desktop init progress subscription requires a project id.");
});
