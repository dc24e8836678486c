/*
 * Follows a project through the Codex scans, the editing of its env files and the approval, and
 * checks the copies of those files that the client keeps in its home. The first test ends by
 * giving the project up, after which no copy may remain. The second leaves the editor in a series
 * of ways and expects the typed text in a copy each time. Both slow down or hang the service to
 * make short moments long enough to act in.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, rmdirSync } from "node:fs";
import { join } from "node:path";
import { createTestProject } from "@orvane/init-prep/testing/create-test-project";
import { expect, test, vi } from "vitest";
import { openFolder } from "./support/open-folder.ts";
import { shareCodex } from "./support/share-codex.ts";
import { signIn } from "./support/sign-in.ts";
import { startClient } from "./support/start-client.ts";
import { visitPage } from "./support/visit-page.ts";

test("Codex finds out what a project's machine needs, and the person approves it", async () => {
  const { createRepo, root, write } = createTestProject();
  createRepo("harbor", {
    ".gitignore": ".env*\n",
    "package.json": JSON.stringify({ scripts: { dev: "node server.js" } }),
  });
  write({ "harbor/.env": "PORT=3000\n", "harbor/.env.test": "PORT=3001\n" });
  const home = join(root, "home");
  await shareCodex(home);
  await using client = await startClient({ home });
  const { backend, store } = client.service.control;
  store.change((model) => {
    // Makes the scans slow enough for "Stop" to hit one that still runs. Once the stopped scan has
    // been started again, the delay is dropped.
    model.codexStepMs = 3_000;
  });
  const page = visitPage(client, await client.presented());
  await signIn(client, page);
  await openFolder(page, join(root, "harbor"));
  await page.click("main button:enabled", "Start");
  await page.see(`document.querySelector(".scans")`);
  await page.click("project-setup button", "Start the scans");
  await page.click(".scan[data-key=services] button", "Stop");
  await page.click(".scan.failed[data-key=services] button", "Try again");
  await page.see(`document.querySelector(".scan.failed") === null`);
  store.change((model) => {
    model.codexStepMs = 0;
  });

  await page.click("[data-key=env_files] button", "Edit");
  await page.click("summary", "Scan everything again…");
  // Opening the section has to move the focus into its text field, because the typing below goes
  // to whatever has the focus.
  await page.see(`document.activeElement.id === "feedback-all"`);
  await page.type("Another port.");
  // Changes the project's file before the new scan, so the editor must show port 3002 and not what
  // the first scan read.
  write({ "harbor/.env": "PORT=3002\n" });
  await page.click("[data-key=rescan-all] button", "Scan again");
  await page.click(".file-editor textarea");
  await page.see(`document.activeElement.value === "PORT=3002\\n"`);
  await page.press("Control+a");
  await page.type("PORT=4000");
  await page.click("project-setup footer button", "Approve");
  // An unsaved edit stands in the way of the approval: the button stays disabled until the file is
  // saved, and "Approve" is clicked a second time below.
  await page.see(`document.querySelector(".preview-end .primary:disabled")`);
  await page.click(".file-editor button", "Save");
  await page.see(`!document.querySelector(".file-editor")`);
  // Takes out the last file in the list, .env.test. The approved plan must then contain .env
  // alone, since `toMatchObject` compares the length of arrays too.
  await page.click("[data-key=env_files] li:last-child .choice");
  await page.click("project-setup footer button", "Approve");
  await page.see(`document.querySelector("project-setup footer").innerText.startsWith("Approved")`);
  // The drafts are strings of JSON inside an object that is itself stored as JSON, so the review
  // has to be parsed a second time.
  const [review] = Object.values((await page.read("JSON.parse(localStorage.drafts)")) as Record<string, string>);
  expect(JSON.parse(review!).approval.approvedSetupPlan).toMatchObject({
    envFiles: [{ path: ".env", source: "agent", scope: "repo" }],
    services: { appEntrypoints: [{ command: "npm run dev" }] },
  });

  await page.click("[data-key=env_files] button", "Edit");
  await page.click(".file-editor textarea");
  // Deliberately left unsaved, so that giving up and signing out both happen with a change still
  // open in the editor.
  await page.type("OLD=1");
  // Makes the client take long to give the project up.
  backend.failFunction("hello:getViewer", { kind: "hang" });
  await page.click("main button", "Give up…");
  await page.click("dialog button", "Give up");
  await page.click("nav a", "New project");
  await page.see(`document.querySelector("#path")`);
  backend.failFunction("hello:getViewer", null);
  await vi.waitFor(() => expect(readCopies(home)).toEqual([]));
  await page.see(`!document.querySelector(".begun")`);
  // The page doesn't ask about unsaved changes to a project that is gone.
  await client.controls.chooseMenuItem("File", "Sign Out");
  await page.see(`document.querySelector("nav").innerText.includes("sample workspace")`);
});

test("what people change in an env file goes to the machine, however they leave the editor", async () => {
  const { createRepo, root, write } = createTestProject();
  createRepo("harbor", { ".gitignore": ".env*\n" });
  write({ "harbor/.env": "PORT=3000\n", "harbor/.env.test": "PORT=3001\n" });
  const home = join(root, "home");
  await shareCodex(home);
  await using client = await startClient({ home });
  const { backend, store } = client.service.control;
  store.change((model) => {
    model.codexStepMs = 0;
  });
  const page = visitPage(client, await client.presented());
  await signIn(client, page);
  await openFolder(page, join(root, "harbor"));
  await page.click("main button:enabled", "Start");
  await page.click("project-setup button", "Start the scans");

  const { app, windows } = await client.controls.state();
  const tokens = join(app.userData, "desktop-auth-storage.json");
  // The name of a way is also the value typed into the file, so a copy shows which way saved it.
  // The entries run in the order they are written; "close" has to be last, as it ends the client.
  const waysToLeave: Record<string, () => Promise<unknown>> = {
    "another file": () => page.click("[data-key=env_files] [aria-label='Edit .env.test']"),
    "another project": () => page.click("button", "Another project"),
    "a machine": () => page.click("nav a", "tidewatch"),
    "a machine, but not for long": async () => {
      backend.failFunction("hello:getViewer", { kind: "hang" });
      await page.click("nav a", "tidewatch");
      await page.click("nav a", "New project");
      await page.see(`document.querySelector("project-setup")`);
      backend.failFunction("hello:getViewer", null);
      // The page shows the project only once the change is saved: before that, "Cancel" couldn't undo the change.
      await page.see(`document.querySelector("[aria-label='Edit .env']")`);
    },
    back: () => page.read("history.back()"),
    reload: async () => {
      // The mark is lost with the old document, so the wait below can't succeed before the reload
      // has really happened.
      await page.read("globalThis.isLeft = true");
      await client.controls.chooseMenuItem("View", "Reload");
      await page.see(`!globalThis.isLeft && document.querySelector("nav")?.innerText.includes("Sign out")`);
    },
    "sign out": async () => {
      // Puts a folder in place of the token file, so it can't be read and the first sign-out fails
      // with a notice. The change in the editor must outlast that failure. The folder has to go
      // before the file can get its name back.
      renameSync(tokens, `${tokens}.kept`);
      mkdirSync(tokens);
      await client.controls.chooseMenuItem("File", "Sign Out");
      await page.click("dialog button", "Sign out");
      await page.see(`document.querySelector(".notice")?.innerText.startsWith("Your sign-in can't be read")`);
      rmdirSync(tokens);
      renameSync(`${tokens}.kept`, tokens);
      await client.controls.chooseMenuItem("File", "Sign Out");
      await page.see(`document.querySelector("nav").innerText.includes("sample workspace")`);
    },
    close: () => client.controls.closeWindow(windows[0]!.id),
  };
  for (const [way, leave] of Object.entries(waysToLeave)) {
    await page.click("[data-key=env_files] [aria-label='Edit .env']");
    await page.click(".file-editor textarea[aria-label='.env']");
    await page.press("Control+a");
    await page.type(`LEFT_BY=${way}`);
    await leave();
    // `toContain` looks for a copy with exactly this content, which is why the old text is
    // selected and replaced before typing. With "back", for example, one copy must read
    // "LEFT_BY=back" and nothing else.
    await vi.waitFor(() => expect(readCopies(home), way).toContain(`LEFT_BY=${way}`));
    if (way === "close") break;
    if (way === "sign out") await signIn(client, page);
    // The first click shows the project as it was left. The second one, in `openFolder`, leaves it.
    await page.click("nav a", "New project");
    await openFolder(page, join(root, "harbor"));
  }
  expect(await client.exited).toMatchObject({ code: 0 });
});

/** The contents of the env files that the machine would get. */
function readCopies(home: string): string[] {
  const paths = readdirSync(home, { encoding: "utf8", recursive: true });
  // Matches paths that end in 32 lowercase hexadecimal digits and ".env". A file named just ".env"
  // doesn't count.
  return paths.filter((path) => /[0-9a-f]{32}\.env$/.test(path)).map((path) => readFileSync(join(home, path), "utf8"));
}
