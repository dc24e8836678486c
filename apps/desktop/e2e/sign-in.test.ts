/*
 * Signs people in through a separate browser and checks whom the client then works for: in the
 * page, in the main process and in subscriptions. The tests share a service, a home and a client,
 * and they build on each other: the first leaves the person signed out, and the second goes
 * through two accounts and a restart. The user is read from a crash report, because this shows
 * what the main process believes, whatever the page displays. The last test leaves the window on
 * another site, so it has to stay last.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Service, startService } from "@orvane/service/service";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { askClient } from "./support/ask-client.ts";
import { openWorkbench } from "./support/open-workbench.ts";
import { type Client, startClient } from "./support/start-client.ts";
import { choose, inSystemBrowser, SYSTEM_BROWSER } from "./support/system-browser.ts";

let service: Service;
let home: string;
let client: Client;
let workbench: Page;

beforeAll(async () => {
  service = await startService();
  home = await mkdtemp(join(tmpdir(), "sign-in-"));
  await start();
});
afterAll(async () => {
  await client?.stop();
  await service?.close();
  await rm(home, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * Replaces both shared variables, and therefore also serves for the restart. The previous client
 * must have been stopped before, as the home is the same.
 */
async function start(): Promise<void> {
  client = await startClient({ service, home, env: { ORVANE_BROWSER: SYSTEM_BROWSER } });
  workbench = await openWorkbench(client);
}

/**
 * Looks up `workbench` at the time of the click, so the helper also works after `start` has
 * replaced the page. The exact name keeps longer labels from matching.
 */
const press = (name: string) => workbench.getByRole("button", { name, exact: true }).click();
const see = (text: string) => workbench.getByText(text, { exact: true }).first().waitFor();
const JOB = { jobId: "job_1", projectFingerprint: "print_1", projectId: "project_1" };
const setPhase = (phase: string) =>
  service.control.store.change(({ initJobs }) => {
    // Replaces the first job, or adds it if there is none, so repeated calls don't pile up jobs.
    // The job belongs to Mira, which the test with two accounts relies on.
    initJobs.splice(0, 1, {
      ...JOB,
      ownerId: "user_mira",
      alias: "harbor-api",
      phase,
      status: "remote_active",
      resourceConfigKey: null,
    });
  });

/** The id of the user whom the main process names in a crash report. */
async function readReportedUser(): Promise<unknown> {
  // Removes older reports first, since the wait below could otherwise return one that names the
  // previous user.
  service.control.events.clear();
  await workbench.evaluate(
    askClient(({ desktopShell }) => desktopShell.authorizeMcpOauth({ agent: "codex", connectionId: "" })),
  );
  const { payload } = await service.control.events.waitFor("crash-report", ({ type }) => type === "event");
  // Without a signed-in user this gives undefined, which the tests take as signed out.
  return (payload as { user?: { id: string } }).user?.id;
}

test("a sign-in that is refused or cancelled leaves the person signed out", async () => {
  await workbench.getByRole("link", { name: "New project" }).click();
  await workbench.getByRole("link", { name: "Sign in" }).click();
  await press("Continue");
  await inSystemBrowser(client, async (page) => {
    await page.getByText("Cancel").click();
    await page.getByRole("heading", { name: "Orvane sign-in didn’t finish" }).waitFor();
  });
  await see("The sign-in did not finish. Try again.");

  // This time the browser's page is left open, and the person cancels in the client instead.
  await press("Continue");
  await inSystemBrowser(client, (page) => page.getByText("Mira Okafor").waitFor());
  await press("Cancel");
  await workbench.getByRole("button", { name: "Continue" }).waitFor();
  expect(await readReportedUser()).toBeUndefined();
});

test("the client works for whoever is signed in, across accounts and restarts", async () => {
  await press("Continue");
  await inSystemBrowser(client, async (page) => {
    // Reloads the page during the sign-in, so that the new page starts signed out.
    await workbench.evaluate("hasAsked = true");
    await client.controls.chooseMenuItem("View", "Reload");
    await workbench.waitForFunction("typeof hasAsked === 'undefined' && document.body?.innerText.includes('sample w')");
    await choose("Mira Okafor", "Signed in to Orvane")(page);
  });
  await see("Mira Okafor");
  expect(await readReportedUser()).toBe("user_mira");
  await see("Choose a folder…");
  // The page no longer asks for a sign-in.
  expect(await workbench.getByText("Sign in").count()).toBe(0);
  setPhase("first");
  // The job already has a phase at this point, so the subscription reports it straight away, and
  // `heard` starts with "first".
  await workbench.evaluate(
    `heard = []; desktopInit.subscribeProgress(${JSON.stringify(JOB)}, ({ job }) => heard.push(job && job.phase))`,
  );
  await workbench.waitForFunction("heard.length === 1");

  await workbench.getByRole("link", { name: "Add an account" }).click();
  await press("Continue");
  await inSystemBrowser(client, choose("Tomás Reyes", "Signed in to Orvane"));
  await see("You have no machines yet.");
  expect(await readReportedUser()).toBe("user_tomas");
  // The client's next call for the new user also switches its subscription to him.
  await workbench.evaluate(askClient(({ desktopInit }, job) => desktopInit.getProgress(job), JOB));
  await workbench.waitForFunction("heard.length === 2");
  // Changes Mira's job while Tomás is signed in. The call after it goes to the client and back,
  // which leaves an opportunity for a wrong message to arrive.
  setPhase("second");
  await workbench.evaluate(askClient(({ desktopInit }, job) => desktopInit.getProgress(job), JOB));
  // The null is what Tomás gets for a job that isn't his. "second" must not appear, because it
  // belongs to Mira.
  expect(await workbench.evaluate("heard")).toEqual(["first", null]);

  await client.stop();
  await start();
  // The second account is still the active one after the restart, and "Switch" returns to the
  // first without another sign-in.
  await see("You have no machines yet.");
  await press("Switch");
  await see("harbor-api");
  expect(await readReportedUser()).toBe("user_mira");

  await client.controls.chooseMenuItem("File", "Sign Out");
  await see("You are looking at a sample workspace.");
  expect(await readReportedUser()).toBeUndefined();
});

test("other sites' pages get no token", async () => {
  // Returns the token or the message of the refusal, so the same call can be made from the
  // workbench and from another site.
  const read = askClient(({ desktopAuth }) =>
    desktopAuth.getTokenStorageItem("key").catch(({ message }: Error) => message),
  );
  await workbench.evaluate(askClient(({ desktopAuth }) => desktopAuth.setTokenStorageItem("key", "secret")));
  expect(await workbench.evaluate(read)).toBe("secret");

  const { identityProvider, secureIdentityProvider } = service.addresses;
  await workbench.evaluate(
    `document.body.append(Object.assign(document.createElement("iframe"), { src: "${identityProvider}" }))`,
  );
  const frame = workbench.frameLocator("iframe").getByRole("heading");
  // Inside a frame, the other site has no such interface of its own, and the browser blocks its
  // way to the one of the parent.
  expect(await frame.evaluate(() => "desktopAuth" in window)).toBe(false);
  await expect(frame.evaluate(() => "desktopAuth" in parent)).rejects.toThrow("Blocked a frame");

  // Now the other site fills the whole window. The call can be made there, but it is refused.
  await workbench.evaluate(`history.pushState(null, "", "/signin"); location.assign("${secureIdentityProvider}")`);
  await workbench.waitForURL(`${secureIdentityProvider}/**`);
  expect(await workbench.evaluate(read)).toContain("Desktop request denied.");
});
