/*
 * Puts the main window through failures of its service and its page, and checks that the workbench
 * comes back. Nearly all tests share one client, one page and one growing log, so they run in
 * order, and each has to leave a working page for the next. The first needs the refusing service
 * that `beforeAll` sets up. `expectWorkbench` is the usual way back: it compares counts in the log
 * before and after an action, because earlier tests have already left entries there.
 */
import { type Service, startService } from "@orvane/service/service";
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/sign-in.ts";
import { type Client, startClient } from "./support/start-client.ts";
import { visitPage } from "./support/visit-page.ts";

let service: Service;
let client: Client;
let page: number;

beforeAll(async () => {
  service = await startService();
  // Comes before the client's start, so that its very first load fails.
  await service.control.web.fail({ kind: "refuse" });
  client = await startClient({ service });
  page = await client.mainPage();
});
afterAll(async () => {
  await client?.stop();
  await service?.close();
});

/**
 * Splitting gives one part more than there are matches: two matches make three parts, and none
 * makes one.
 */
const count = (text: string) => client.log().split(text).length - 1;
const reload = () => client.controls.chooseMenuItem("View", "Reload");

/** Runs `act`, and waits until the web application has shown itself once more. */
async function expectWorkbench(act: () => unknown): Promise<void> {
  // Must be counted before `act` runs. A page that got ready quickly would otherwise be in the
  // count already, and the wait would never end.
  const before = count("main window renderer ready");
  await act();
  await client.waitFor(() => count("main window renderer ready") > before);
  // The views lie over the page, and one that is still visible would cover the workbench. While
  // there is no window, the condition is undefined and the wait goes on.
  await client.waitFor(({ windows }) => windows[0]?.views.every(({ visible }) => !visible));
  expect(await client.controls.evaluate(page, "document.querySelector('#root > *') !== null")).toBe(true);
}

test("without its service, the client retries with growing delays until the service is back", async () => {
  await client.waitForPage(page, "document.body.innerText.includes('Retrying desktop app…')");
  await client.waitFor(() => count("main window load failed") >= 2);
  await expectWorkbench(() => service.control.web.recover());
  const delays = [...client.log().matchAll(/nextRetryDelayMs: (\d+)/g)].map(([, delay]) => Number(delay));
  // The ranges double with each attempt: 500 to below 1000 ms, then 1000 to below 2000, then 2000
  // to below 4000. Within its range a delay may vary.
  delays.forEach((delay, index) => {
    expect(delay).toBeGreaterThanOrEqual(500 * 2 ** index);
    expect(delay).toBeLessThan(1_000 * 2 ** index);
  });
});

test("an overlay covers the page during a reload, and the page can ask how long that took", async () => {
  await service.control.web.fail({ kind: "hang" });
  await reload();
  // The overlay has to be seen while the service still hangs, as it goes away once the page is
  // back.
  await client.waitFor(({ windows }) => windows[0]?.views.at(-1)?.visible);
  await expectWorkbench(async () => {
    await service.control.web.recover();
    await reload();
  });
  const takeDiagnostic = () => client.ask(page, ({ desktopShell }) => desktopShell.consumeMainWindowReloadDiagnostic());
  // Reading the diagnostic uses it up, so the second call gets null.
  expect(await takeDiagnostic()).toMatchObject({ durationMs: expect.any(Number) });
  expect(await takeDiagnostic()).toBeNull();
});

test.each<[string, () => Promise<unknown>]>([
  ["whose process has ended", () => client.controls.crashPage(page)],
  [
    "that can't be loaded again",
    async () => {
      await service.control.web.fail({ kind: "drop" });
      await reload();
    },
  ],
  [
    "whose scripts never start",
    async () => {
      await service.control.web.fail({ kind: "page", page: "never-starts" });
      await reload();
    },
  ],
  [
    "that hangs and blocks its reload",
    async () => {
      // The timer lets this call return its 0 before the endless loop begins. A loop run directly
      // would block the answer, and the test with it.
      await client.controls.evaluate(page, "setTimeout(() => { for (;;); }); 0");
      await reload();
      const cover = await client.waitFor(({ windows }) => windows[0]?.views.find(({ visible }) => visible));
      // The page's own process is stuck, so the button is pressed in the overlay, which is a page
      // of its own.
      await visitPage(client, cover.page).click("button", "Reload");
    },
  ],
])("a page %s is replaced, once", async (_name, happens) => {
  const before = count("renderer health recovery triggered");
  await expectWorkbench(async () => {
    await happens();
    // The service stays broken until the recovery has begun. If it worked earlier, an ordinary
    // reload could succeed, and the test would prove nothing about the replacement.
    await client.waitFor(() => count("renderer health recovery triggered") > before);
    await service.control.web.recover();
  });
  // Runs after the workbench is back, so a second replacement on the way there would show.
  expect(count("renderer health recovery triggered")).toBe(before + 1);
});

test("people can use a page as soon as it says that it's ready, even if a picture is still loading", async () => {
  await signIn(client, visitPage(client, page));
  await service.control.web.fail({ kind: "page", page: "lost-picture" });
  const before = count("main window renderer ready");
  await reload();
  await client.waitFor(() => count("main window renderer ready") > before);
  // Demands three things at once: the right address, no view over the page, and a page that is
  // still loading. The last one shows that the picture hasn't simply finished in the meantime.
  const shows = (path: string) =>
    client.waitFor(
      ({ pages, windows: [window] }) =>
        window?.url.endsWith(path) &&
        window.views.every(({ visible }) => !visible) &&
        pages.find(({ id }) => id === page)?.loading,
    );
  // The workbench adds the thread's machine to the address once it knows its machines.
  await client.controls.openUrl("orvanedesktop://desktop?thread=th_zoom");
  await shows("/desktop?box=tidewatch&thread=th_zoom");
  await client.controls.chooseMenuItem("File", "New Project…");
  await shows("/desktop/new-project");
  await service.control.web.recover();
  // Ends the pending load and leaves a complete page for the next test.
  await expectWorkbench(reload);
});

test("what people have typed outlives the end of the page's process", async () => {
  const workbench = visitPage(client, page);
  await client.controls.openUrl("orvanedesktop://desktop?box=tidewatch&thread=th_zoom");
  await workbench.click("textarea");
  await workbench.type("Zoom with the wheel");
  // The draft must have reached the storage before the crash, because the text in the page's
  // memory is lost with the process.
  await workbench.see(`localStorage.drafts?.includes("wheel")`);
  await expectWorkbench(() => client.controls.crashPage(page));
  await workbench.see(`document.querySelector("textarea")?.value === "Zoom with the wheel"`);
});

test("with a slow service on a slow computer, the page opens and isn't replaced", async () => {
  await service.control.web.fail({ kind: "late", ms: 4_000 }, { kind: "page", page: "slow-start" });
  // A client of its own has an empty log, so the check below can't trip over recoveries from
  // earlier tests.
  await using slow = await startClient({ service });
  await slow.waitForLog("main window renderer ready");
  expect(slow.log()).not.toContain("recovery triggered");
  await service.control.web.recover();
});

test("an unreachable sign-in page has a button to the workbench, and Back doesn't return to that page", async () => {
  // `pushState` changes the address without loading anything, so the client sees the navigation
  // start from the sign-in page. The final 0 is the answer of the call.
  await client.controls.evaluate(page, `history.pushState(null, "", "/signin"); location = "https://dead.example/"; 0`);
  const cover = await client.waitFor(({ windows }) => windows[0]?.views.find(({ visible }) => visible));
  await expectWorkbench(() => visitPage(client, cover.page).click("button", "Back to Orvane"));
  // A length of 1 means that the unreachable page has left no entry to go back to.
  await client.waitForPage(page, "history.length === 1");
});

test("the overlay doesn't cover a sign-in page of another site", async () => {
  const { secureIdentityProvider } = service.addresses;
  await client.controls.evaluate(
    page,
    `history.pushState(null, "", "/signin"); location = "${secureIdentityProvider}"; 0`,
  );
  await client.waitForPage(page, "location.host === 'accounts.identity.example' && document.readyState === 'complete'");
  expect((await client.controls.state()).windows[0]?.views.filter(({ visible }) => visible)).toEqual([]);
  // Brings the shared page back from the other site to the workbench.
  await expectWorkbench(() => client.controls.evaluate(page, `location = "${service.addresses.web}/desktop"; 0`));
});
