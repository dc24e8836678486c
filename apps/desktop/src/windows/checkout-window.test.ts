/*
 * Drives the checkout window through a test client with fake pages and a fake clock, so the load's
 * time limit passes without a real wait. The tests follow one checkout from opening to a crash,
 * then cover loads that fail, a redirect to the browser and requests that are refused.
 */
import { expect, test, vi } from "vitest";
import { cancellable, type PageAnswer } from "./testing/fake-page.ts";
import { openTestClient, settle } from "./testing/open-test-client.ts";
import { useFakeTime } from "./testing/use-fake-time.ts";

useFakeTime();

const CHECKOUT = "http://localhost:4000/desktop/billing/checkout-window";
const request = { url: `${CHECKOUT}#payload=abc`, title: "  Start your free trial  " };

test("the checkout stays on its page, in a session of its own, over the main window", async () => {
  const client = openTestClient();
  const mainWindow = await client.openPresentedWindow();
  client.runtime.openBillingCheckoutWindow(request);
  client.runtime.openBillingCheckoutWindow(request);
  // The main window comes first in the list and is skipped.
  const [, first, second] = client.windows;
  // The second request has closed the first checkout, and the new window stays hidden until its
  // page is ready to show.
  expect([first?.isDestroyed(), second?.isVisible()]).toEqual([true, false]);
  second?.emit("ready-to-show");
  expect(second?.isVisible()).toBe(true);
  expect(second?.options).toMatchObject({ title: "Start your free trial", parent: mainWindow, modal: true });
  const { preload, partition } = second?.options.webPreferences ?? {};
  expect([preload, partition?.startsWith("persist:")]).toEqual([undefined, false]);
  // The partition's name contains random bytes, so even two checkouts opened in the same
  // millisecond share no session.
  expect(partition).not.toBe(first?.options.webPreferences?.partition);

  const { page } = second!;
  // Preventing the default keeps the requested title in the first case; in the second, it lets the
  // page unload despite its objection.
  const [title, veto] = [cancellable({}), cancellable({})];
  second?.emit("page-title-updated", title, "Orvane");
  page.emit("will-prevent-unload", veto);
  expect([title.defaultPrevented, veto.defaultPrevented]).toEqual([true, true]);
  await settle();
  expect(page.follow(`${CHECKOUT}?stripe_return=1`)).toBe(true);
  await settle();
  // The window refuses to leave the checkout page and hands web addresses to the browser, even one
  // on the application's own origin if its path differs.
  expect(page.follow("https://pay.example/")).toBe(false);
  expect(page.follow("http://localhost:4000/desktop")).toBe(false);
  expect(page.openWindow("https://help.example/")).toEqual({ action: "deny" });
  // Denied like the one before, but not handed on either, so it's missing from the opened
  // addresses below.
  expect(page.openWindow("file:///etc/hosts")).toEqual({ action: "deny" });
  expect(client.opened).toEqual(["https://pay.example/", "http://localhost:4000/desktop", "https://help.example/"]);

  // After a crash, a modal window left open would go on blocking the main window.
  page.emit("render-process-gone", {}, { reason: "crashed", exitCode: 5 });
  expect(second?.isDestroyed()).toBe(true);
});

test.each<[string, PageAnswer, string]>([
  ["refuses the request", { errorCode: -102 }, "ERR_CONNECTION_REFUSED (-102)"],
  ["never answers", "hang", "request timed out"],
])("a checkout whose server %s shows an error but logs nothing of the purchase", async (_name, answer, error) => {
  const client = openTestClient();
  await client.openPresentedWindow();
  client.service.answer = () => answer;
  // The long payload with a quote in it must not show up in the log, where the error is expected
  // to be the sole field.
  client.runtime.openBillingCheckoutWindow({ url: `${CHECKOUT}#payload=it's${"a".repeat(3_000)}` });
  // Exactly the load's time limit, which the server that hangs needs; the refused request fails
  // without it.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(vi.mocked(console.warn).mock.lastCall?.slice(1)).toEqual(["billing checkout failed to load", { error }]);
  expect(client.windows.map((window) => window.isDestroyed())).toEqual([false, true]);
  expect(client.showMessageBox.mock.calls).toEqual([
    [client.mainWindow(), expect.objectContaining({ message: "Can’t reach the billing checkout" })],
  ]);
});

test("a checkout that redirects to the browser leaves no window and shows no error", async () => {
  const client = openTestClient();
  await client.openPresentedWindow();
  // The prevented redirect ends the load without a page, so the hidden window is destroyed as
  // after a failure. The notice is left out because the browser has taken over.
  client.service.answer = () => ({ redirectTo: "https://pay.example/" });
  client.runtime.openBillingCheckoutWindow(request);
  await settle();
  expect(client.opened).toEqual(["https://pay.example/"]);
  expect(client.windows.map((window) => window.isDestroyed())).toEqual([false, true]);
  expect(client.showMessageBox).not.toHaveBeenCalled();
});

// The checks run in the order shape, URL, payload, origin, and the complaint names the first that
// fails. The payload of 32,000 letters is too long because the limit counts the whole address. The
// last request is well formed and fails just for its port, 4001 instead of 4000.
test.each([
  [[], "request."],
  [{ url: "http://localhost:4000/desktop/billing#payload=a" }, "URL."],
  [{ url: `${CHECKOUT}?next=/desktop#payload=a` }, "URL."],
  [{ url: `${CHECKOUT}?stripe_return=1&stripe_return=1#payload=a` }, "URL."],
  [{ url: `${CHECKOUT}#payload=${"a".repeat(32_000)}` }, "URL."],
  [{ url: "file:///desktop/billing/checkout-window#payload=a" }, "URL."],
  [{ url: CHECKOUT }, "payload."],
  [{ url: request.url.replace("4000", "4001") }, "origin."],
])("request %# opens nothing: invalid $1", (badRequest, complaint) => {
  const client = openTestClient();
  // Opens a valid checkout first, to show that a refused request leaves it alone: the old window
  // is closed after the new request has passed its checks.
  client.runtime.openBillingCheckoutWindow(request);
  expect(() => client.runtime.openBillingCheckoutWindow(badRequest)).toThrow(
    `Invalid desktop billing checkout window ${complaint}`,
  );
  expect(client.windows.map((window) => window.isDestroyed())).toEqual([false]);
});
