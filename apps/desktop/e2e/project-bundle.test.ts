/*
 * Takes a project from review through bundling and upload to a machine that is set up, while the
 * service is made to fail at chosen moments. The test steers the service through its control
 * object and the client through the page, and checks the outcome on disk, in the store and in the
 * event log. Every fault is cleared before the step that must succeed. A second, shorter test
 * checks what a bundle leaves out for a repository without commits.
 */
import { globSync } from "node:fs";
import { join } from "node:path";
import { createTestProject } from "@orvane/init-prep/testing/create-test-project";
import type { ServiceEvent } from "@orvane/service/event-log";
import { expect, test } from "vitest";
import { openFolder } from "./support/open-folder.ts";
import { signIn } from "./support/sign-in.ts";
import { startClient } from "./support/start-client.ts";
import { visitPage } from "./support/visit-page.ts";

test("an approved project travels to its machine, despite failures of the service", async () => {
  const { createRepo, root, write } = createTestProject();
  createRepo("harbor", { "README.md": "# Harbor\n" });
  write({ "harbor/notes.txt": "Not in git\n" });
  await using client = await startClient({ home: join(root, "home") });
  const { backend, events, storage, store } = client.service.control;
  const page = visitPage(client, await client.presented());
  // `JSON.stringify` quotes the text for the script, so an apostrophe or a quotation mark in it
  // can't end the string early.
  const see = (text: string) =>
    page.see(`document.querySelector("project-setup")?.innerText.includes(${JSON.stringify(text)})`);
  // The selector takes enabled buttons only, so a click can't land while the page is still busy
  // with the step before.
  const press = (button: string) => page.click("project-setup footer button:enabled", button);
  await signIn(client, page);
  await openFolder(page, join(root, "harbor"));
  await page.click("main button:enabled", "Start");
  await page.click("project-setup button", "Go on without them");

  await press("Approve");
  await press("Make the bundle");
  await see("The bundle is ready");
  // Going back must not cost the bundle: the next button goes on with the existing one instead of
  // making it again.
  await press("Back to the review");
  await press("Go on with the bundle");
  await page.click(".bundle summary", "Files that aren't in git");
  await see("notes.txt");

  const refusedFunction = "projectInitJobs:startOrResumeForViewer";
  backend.failFunction(refusedFunction, { kind: "error", message: "The service is busy." });
  await press("Upload it");
  await see("The service is busy.");
  backend.failFunction(refusedFunction, null);
  // Holds back the progress of the setup job, so that "The machine is being set up" stays
  // observable below. A number, set near the end, lets the job run to completion.
  store.change((model) => {
    model.initStepMs = null;
  });
  // A sign-out interrupts the upload. The same person can resume it after signing in again.
  await storage.fail({ kind: "hang" });
  // Storage hangs, so the upload can't finish and the sign-out is sure to fall into it. The
  // progress bar shows that it has begun.
  await press("Upload it");
  await page.see(`document.querySelector("project-setup progress[max]")`);
  await page.click("nav button", "Sign out");
  await page.see(`!document.querySelector("project-setup")`);
  await storage.recover();
  await signIn(client, page);
  await page.click("main button:enabled", "harbor");
  await see("The upload was interrupted. Upload the bundle to go on where it ended.");
  // A page that was left during the upload must not go on with the machine's setup. Only the page opened next does.
  await storage.fail({ kind: "late", ms: 1_000 });
  await press("Upload it");
  await page.see(`document.querySelector("project-setup progress[max]")`);
  await page.click("nav a", "Agents");
  await page.see(`!document.querySelector("project-setup")`);
  await storage.recover();
  await page.click("nav a", "New project");
  await see("The machine is being set up");
  // Puts the job into a failed state that can be resumed; "Try again" must then lead back to the
  // setup.
  store.change(({ initJobs }) => {
    initJobs[0]!.phase = "failed_recoverable";
  });
  await see("The machine isn't there");
  await press("Try again");
  await see("The machine is being set up");

  // The client finishes its part even while the project's page isn't open.
  await page.click("nav a", "Agents");
  await page.see(`!document.querySelector("project-setup")`);
  const findBundles = () => globSync(join(client.home, ".forgebay-dev/accounts/**/*bundle*"));
  // Shows that the pattern finds bundles while the job is unfinished. Without this, the empty
  // result expected later would also pass if the pattern matched nothing at all.
  expect(findBundles()).not.toEqual([]);
  store.change((model) => {
    model.initStepMs = 20;
  });
  await expect.poll(findBundles).toEqual([]);
  expect(store.model.initJobs).toMatchObject([{ phase: "complete" }]);
  // The uploads were interrupted and the setup was tried again, yet the key may be sent just once.
  // The filter goes by the function's name in the log of backend calls.
  const isKey = (event: ServiceEvent) => event.kind === "backend-call" && event.name.includes("KeyEnvelope");
  expect(events.events.filter(isKey)).toHaveLength(1);
});

test("if uncommitted files are left out, nothing of a repository without commits is sent", async () => {
  const { git, root, write } = createTestProject();
  // One file is untracked and the other only staged, so git has no commit that contains either of
  // them.
  write({ "harbor/new.txt": "Not in git\n", "harbor/staged.txt": "Not committed\n" });
  git("harbor", "init", "--quiet");
  git("harbor", "add", "staged.txt");
  await using client = await startClient({ home: join(root, "home") });
  const page = visitPage(client, await client.presented());
  await signIn(client, page);
  await openFolder(page, join(root, "harbor"));
  await page.click("label.choice", "Take it along");
  await page.click("main button:enabled", "Start");
  await page.click("project-setup button", "Go on without them");
  await page.click("project-setup footer button:enabled", "Approve");
  await page.click("project-setup footer button:enabled", "Make the bundle");
  await page.see(`document.querySelector("project-setup")?.innerText.includes("The bundle is ready")`);
  // Both files end in .txt, so this finds either of them anywhere in the staging folders.
  const staged = globSync(join(client.home, ".forgebay-dev/accounts/**/bundle-staging/**/*.txt"));
  expect(staged).toEqual([]);
});
