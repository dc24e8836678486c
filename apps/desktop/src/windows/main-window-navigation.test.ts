/*
 * Covers where links, redirects and new windows of the main window may lead, and how requested
 * paths and events reach its page. The tests open a client on a fake page and service, choose what
 * the service answers, let pending work settle and then compare the page's address with what it
 * was sent. `page.sent` holds pairs of channel and payload and keeps growing, so tests that look
 * only at later messages empty it first.
 */
import { expect, test, vi } from "vitest";
import type { PageAnswer } from "./testing/fake-page.ts";
import { openTestClient, START_URL, settle } from "./testing/open-test-client.ts";
import { useFakeTime } from "./testing/use-fake-time.ts";

useFakeTime();

/**
 * Lies on another origin than the start URL, so without a resolver that knows it, this address
 * would count as another site.
 */
const HANDOFF = "https://app.orvane.example/open/desktop?box=one";
const WORKBENCH = "http://localhost:4000/desktop/settings";

/** Routes hand-off links to the web application, whether they come as a link or as a new window. */
const resolvers = {
  resolveMainWindowHandoffNavigationPath: (url: string) => (url === HANDOFF ? "/desktop?box=one" : null),
  resolveMainWindowInternalNavigationPath: (url: string) => (url === HANDOFF ? "/desktop?box=one" : "//evil.example"),
};

// The last column names only what differs from the default: the start URL stays, nothing is opened
// outside and nothing is routed. So `{}` means that the navigation is refused without any other
// effect, as for a redirect to another site, where a plain link would be opened outside.
test.each([
  ["a page of the web application", "link", WORKBENCH, { shows: WORKBENCH }],
  ["a page of the web application", "redirect", WORKBENCH, { shows: WORKBENCH }],
  ["a hand-off link", "link", HANDOFF, { routed: "/desktop?box=one" }],
  ["a hand-off link", "new window", HANDOFF, { routed: "/desktop?box=one" }],
  ["the site's home page", "link", "http://localhost:4000/", { shows: START_URL }],
  ["the site's home page", "redirect", "http://localhost:4000/", { shows: START_URL }],
  ["another site", "link", "https://docs.example/", { opened: "https://docs.example/" }],
  ["another site", "redirect", "https://docs.example/", {}],
  ["another site", "new window", "https://docs.example/", { opened: "https://docs.example/" }],
  ["a site over plain HTTP", "link", "http://docs.example/", {}],
  ["a local file", "new window", "file:///etc/passwd", {}],
])("%s reached by a %s", async (_target, way, url, expected: { shows?: string; routed?: string; opened?: string }) => {
  const client = openTestClient(resolvers);
  const { page } = await client.openPresentedWindow();
  page.sent.length = 0;
  if (way === "link") page.follow(url);
  // The answer is the same for routed, opened and refused addresses, which is why the count of
  // windows below stays at 1.
  if (way === "new window") expect(page.openWindow(url)).toEqual({ action: "deny" });
  if (way === "redirect") {
    // The first address is a path of the web application and is let through, so the decision falls
    // to the redirect. Any other address gets a document, which the home row needs when the client
    // loads the start URL again.
    client.service.answer = (asked) => (asked.endsWith("/away") ? { redirectTo: url } : "document");
    page.follow("http://localhost:4000/desktop/away");
  }
  await settle();

  const routed = page.sent.filter(([channel]) => channel === "desktop-shell:navigate").map(([, payload]) => payload);
  expect({ shows: page.getURL(), opened: client.opened, routed, windows: client.windows.length }).toEqual({
    shows: expected.shows ?? START_URL,
    opened: expected.opened ? [expected.opened] : [],
    routed: expected.routed ? [{ path: expected.routed }] : [],
    windows: 1,
  });
});

test("navigation requests reach the web application only for its own paths, and only while it is there", async () => {
  const client = openTestClient();
  const request = client.runtime.requestMainWindowNavigation;
  client.runtime.createMainWindow();
  // Nothing waits for the page yet, so this path is dropped rather than queued.
  expect(request("/desktop")).toBe(false);
  await settle();
  // The document is there, but its scripts may not be.
  expect([client.mainWindow().page.getURL(), request("/desktop")]).toEqual([START_URL, false]);
  const { page } = await client.openPresentedWindow();
  // The check is anchored at the start, and `/desktop` must be followed by the end, `?`, `#` or
  // `/`. That leaves the first four: `/desktopx` goes on with a letter, and the full start URL
  // doesn't begin with the path.
  const paths = ["/desktop", "/desktop?a=1", "/desktop#a", "/desktop/a", "/desktopx", "//desktop", "/", START_URL];
  expect(paths.filter(request)).toEqual(paths.slice(0, 4));

  // A reload without an answer leaves the client waiting for a page, so a path that was accepted a
  // moment ago is now refused.
  client.service.answer = () => "hang";
  page.reload();
  expect(request("/desktop")).toBe(false);
});

const LOGIN = "https://login.example/";
const SSO = "http://localhost:4000/auth/sso";

test("another site in the window gets neither events nor navigation requests", async () => {
  // Lets the window itself go to another site, which would otherwise be blocked or opened outside.
  const client = openTestClient({ shouldAllowMainWindowNavigation: () => true });
  const { page } = await client.openPresentedWindow();
  page.follow(LOGIN);
  await settle();
  page.sent.length = 0;
  client.runtime.broadcastDesktopSettingsState();
  expect(client.runtime.requestMainWindowNavigation("/desktop?box=one")).toBe(false);
  // The window has the web application's URL as soon as the load begins, but still the other site's document.
  void client.runtime.loadMainWindowStartUrl();
  client.runtime.broadcastDesktopSettingsState();
  expect(page.sent).toEqual([]);
});

// Each row gives the state, the address to follow and the service's answers. In the redirect row
// the service is asked twice: the first address sends the page on to the login site, which then
// hangs.
test.each<[string, string, (url: string) => PageAnswer]>([
  ["is shown", LOGIN, () => "document"],
  ["is loading", LOGIN, () => "hang"],
  ["is loading after a redirect", SSO, (url) => (url === SSO ? { redirectTo: LOGIN } : "hang")],
  ["can't be reached", LOGIN, () => ({ errorCode: -105 })],
])("a user's request brings the web application back while another site %s", async (_name, url, answer) => {
  const client = openTestClient({ shouldAllowMainWindowNavigation: () => true });
  const { page } = await client.openPresentedWindow();
  client.service.answer = answer;
  page.follow(url);
  await settle();
  // Restored before the request, so that the load of the start URL which the request sets off can
  // succeed.
  client.service.answer = () => "document";
  client.runtime.requestMainWindowEvent("desktop-auth:request-sign-out");
  const isAsked = () => page.sent.some(([channel]) => channel === "desktop-auth:request-sign-out");
  // The event must not go to the other site's page; it's delivered once the web application is
  // back.
  expect(isAsked()).toBe(false);
  await settle();
  expect([page.getURL(), isAsked()]).toEqual([START_URL, true]);
});

test("what people ask for while the page loads reaches it in order", async () => {
  const client = openTestClient();
  // With the service down the event has to wait. The navigation request returns false too, but
  // since an event is already waiting it's queued behind it, and the later load delivers both in
  // that order.
  client.service.isUp = false;
  client.runtime.createMainWindow();
  await settle();
  const newProject = ["desktop-onboarding:request-new-project", { source: "application_menu" }] as const;
  client.runtime.requestMainWindowEvent(...newProject);
  expect(client.runtime.requestMainWindowNavigation("/desktop?box=one")).toBe(false);
  client.service.isUp = true;
  await client.runtime.loadMainWindowStartUrl();
  const asked = client.mainWindow().page.sent.filter(([channel]) => /new-project|navigate/.test(String(channel)));
  expect(asked).toEqual([newProject, ["desktop-shell:navigate", { path: "/desktop?box=one" }]]);
});

test("going back from the web application's first page does nothing, also after a recovery", async () => {
  const client = openTestClient();
  const { page } = await client.openPresentedWindow();
  expect(page.goBack()).toBe(false);
  // The retry after a crash passes through the boot page, which must not become an entry that
  // people can go back to.
  page.emit("render-process-gone", {}, { reason: "crashed", exitCode: 5 });
  await vi.advanceTimersByTimeAsync(1_000);
  expect([page.getURL(), page.goBack()]).toEqual([START_URL, false]);
});
