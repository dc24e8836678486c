/*
 * Sends shell events to a page on a test bridge, then looks at what its listeners hear and what
 * the main process's components are told. The cases cover the answer before closing, the filtering
 * of payloads, listeners that throw, the settings report and the first activity state.
 */
import { expect, test, vi } from "vitest";
import { openBridge } from "../testing/open-bridge.ts";

const fail = () => {
  throw new Error("The page's own fault.");
};

// Just a returned `false` or a throw counts as unsaved work. A listener that returns undefined, as
// `() => {}` does, counts as saved.
test.each<[string, (() => unknown)[], boolean]>([
  ["nobody has work to save", [], true],
  ["all is saved", [() => {}, async () => true], true],
  ["a listener could not save", [() => {}, async () => false], false],
  ["a listener throws", [fail, () => {}], false],
])("reports whether all work was saved before the window closes: %s", async (_case, listeners, ok) => {
  const completeMainWindowBeforeCloseFlush = vi.fn(() => true);
  const { load, page } = openBridge({ components: { windows: { completeMainWindowBeforeCloseFlush } } });
  const { desktopShell } = load();
  const spies = listeners.map((listener) => vi.fn(listener));
  for (const spy of spies) desktopShell.subscribeBeforeCloseFlushRequest(spy);
  // Would turn `ok` to false in each case if it were still called after unsubscribing.
  const unsubscribe = desktopShell.subscribeBeforeCloseFlushRequest(fail);
  unsubscribe();

  // Has no `requestId` and must go unheard: one answer in total and one call per listener are
  // expected below.
  page.send("desktop-shell:flush-before-close-request", {});
  page.send("desktop-shell:flush-before-close-request", { requestId: "7" });
  // The answer comes later, once the listeners' promises have settled.
  await vi.waitFor(() => expect(completeMainWindowBeforeCloseFlush).toHaveBeenCalled());
  expect(completeMainWindowBeforeCloseFlush.mock.calls).toEqual([[{ ok, requestId: "7", sender: page }]]);
  for (const spy of spies) expect(spy).toHaveBeenCalledOnce();
});

test("listeners get only well-formed events, with exactly the fields that are declared", () => {
  const { load, page } = openBridge();
  const { desktopShell } = load();
  const heard: unknown[] = [];
  // Records the whole argument list, so that an event without arguments shows up as `[]`.
  const hear = (...event: unknown[]) => heard.push(event);
  const unsubscribe = desktopShell.subscribeSystemResume(hear);
  desktopShell.subscribeNavigationRequested(hear);
  desktopShell.subscribeTranscriptProvenanceDebugChange(hear);
  desktopShell.subscribeAttentionActivation(hear);
  expect(desktopShell.subscribeSystemResume(undefined as never)).toBeTypeOf("function");

  page.send("desktop-shell:system-resumed", { occurredAtMs: Number.POSITIVE_INFINITY });
  page.send("desktop-shell:system-resumed", { occurredAtMs: 5, suspendedAtMs: 1 });
  page.send("desktop-shell:navigate", { path: null });
  page.send("desktop-shell:transcript-provenance-debug-changed", { enabled: false });
  page.send("desktop-shell:attention-activated", { ignored: true });
  unsubscribe();
  page.send("desktop-shell:system-resumed", { occurredAtMs: 6 });
  // Three of six events are heard. The infinite time, the null path and the event after
  // unsubscribing are dropped, `suspendedAtMs` is cut off, and the payload `false` isn't mistaken
  // for a missing one.
  expect(heard).toEqual([[{ occurredAtMs: 5 }], [false], []]);
});

test("a listener that throws does not keep others from being called", () => {
  // Keeps the error that `tell` logs out of the test output.
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { load, page } = openBridge();
  const { desktopShell } = load();
  const listener = vi.fn();
  // Subscribed first, so that its error comes before the other listener's turn.
  desktopShell.subscribeNavigationRequested(fail);
  desktopShell.subscribeNavigationRequested(listener);
  page.send("desktop-shell:navigate", { path: "/desktop" });
  expect(listener).toHaveBeenCalledWith({ path: "/desktop" });
});

test("reports whether the page can show the settings, and passes on which section to open", () => {
  const setSettingsNavigationAvailable = vi.fn();
  const { load, page } = openBridge({ components: { mainWindowServices: { setSettingsNavigationAvailable } } });
  const listener = vi.fn();
  const unsubscribe = load().desktopShell.subscribeSettingsRequested(listener);
  // A section that isn't a string doesn't discard the request: it is heard as `section: null`.
  page.send("desktop-shell:request-settings", { section: 5 });
  page.send("desktop-shell:request-settings", { section: "computer-access" });
  unsubscribe();
  expect(listener.mock.calls).toEqual([[{ section: null }], [{ section: "computer-access" }]]);
  // Subscribing accounts for `true` and unsubscribing for the last `false`; the first `false` is
  // reported before the page subscribes.
  expect(setSettingsNavigationAvailable.mock.calls).toEqual([[false], [true], [false]]);
});

test("a new listener first gets the user's current activity", async () => {
  const getUserActivityState = () => ({ active: true, idleSeconds: 1 });
  const { load, page } = openBridge({ components: { userActivity: { getUserActivityState } } });
  const { desktopShell } = load();
  const listener = vi.fn();
  const late = vi.fn();
  desktopShell.subscribeUserActivity(listener);
  // Unsubscribes at once, while the request for the current state is still under way; its answer
  // must not reach `late`.
  desktopShell.subscribeUserActivity(late)();
  await vi.waitFor(() => expect(listener).toHaveBeenCalledWith({ active: true }));
  page.send("desktop-shell:user-activity-changed", { active: false });
  expect(listener).toHaveBeenLastCalledWith({ active: false });
  expect(late).not.toHaveBeenCalled();
});
