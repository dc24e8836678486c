/*
 * Follows a project through the calls that the client offers its page: refused while signed out,
 * picked in a dialog, prepared, destroyed and cleaned up. The calls run in the page as text, while
 * the test answers the dialog from outside. All steps after the picking use its `result`, so their
 * order is fixed. The project's own folder is listed along the way and must not gain anything.
 */
import { existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { AcceptedProject } from "@orvane/init-prep/selection/validate-project-directory";
import { createTestProject } from "@orvane/init-prep/testing/create-test-project";
import { expect, test } from "vitest";
import { startClient } from "./support/start-client.ts";

test("the signed-in person picks a project, takes it up and gives it up, and the state of a destroyed one goes", async () => {
  const { createRepo, root, write } = createTestProject();
  for (const name of ["api", "web"]) createRepo(name);
  write({ "api/new.txt": "" });

  await using client = await startClient();
  const page = await client.presented();
  // Turns a rejection into its message, so that a refusal can be compared like a result. The call
  // must return a promise for this.
  const ask = (call: string) => client.controls.evaluate(page, `${call}.catch(({ message }) => message)`);
  expect(await ask("desktopOnboarding.listInProgressSetups()")).toContain(
    "Sign in to Orvane before using local project state.",
  );
  const { environment, control } = client.service;
  // The storage key contains the service's address without its punctuation: `a-b.test:80` would
  // become `abtest80`.
  const namespace = environment.VITE_CONVEX_URL?.replaceAll(/\W/g, "");
  const { token } = control.sessions.start("user_mira");
  await ask(`desktopAuth.setTokenStorageItem("__convexAuthJWT_${namespace}", "${token}")`);

  // Isn't awaited yet, because the call can't finish until the dialog has been answered below.
  const picking = ask("desktopOnboarding.pickProjectDirectory()");
  await client.waitFor(({ dialogs }) => dialogs.length > 0);
  await client.controls.answerDialog({ paths: [root] });
  const { result } = (await picking) as { result: AcceptedProject };
  expect(result).toMatchObject({
    ok: true,
    dirtyWorktree: { untrackedPathPreview: ["api/new.txt"] },
    project: { projectRoot: root, selectedRepoRelPaths: ["api", "web"] },
    remotePreflight: { job: null },
  });
  expect(readdirSync(root)).toEqual(["api", "web"]);

  // From here on the project is theirs to continue, or to give up.
  const request = JSON.stringify({ repo: result.repo });
  // The wrapper makes a promise of a subscription, as `ask` needs one. `heard` is undeclared and
  // thus global in the page, where later calls can read it.
  await ask("(async () => { heard = []; desktopInit.subscribeLocalPrepSnapshot(({ phase }) => heard.push(phase)) })()");
  expect(await ask(`desktopInit.initializeLocalPrep(${request})`)).toMatchObject({ phase: "local_scan_pending" });
  await client.waitForPage(page, "heard.length === 1");
  expect(await ask("desktopOnboarding.listInProgressSetups()")).toMatchObject([{ repo: result.repo }]);
  expect(await ask(`desktopInit.destroyLocalState(${request})`)).toMatchObject({ phase: "destroyed" });
  expect(readdirSync(root)).toEqual(["api", "web"]);

  // Puts a state folder in place by hand, so that the cleanup has exactly one to remove.
  mkdirSync(result.projectStateDir, { recursive: true });
  writeFileSync(join(result.projectStateDir, "box.json"), JSON.stringify({ alias: result.repo.alias }));
  expect(await ask(`desktopForgebay.cleanupDestroyedProject({ alias: "${result.repo.alias}" })`)).toMatchObject({
    removedProjectDirs: 1,
  });
  expect(existsSync(result.projectStateDir)).toBe(false);
  // `createTestProject` gives the time for a test without a client.
}, 180_000);
