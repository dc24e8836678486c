/*
 * Follows a project from the choice of its folder through the setup, a killed client and a second
 * client that goes on with it, until the person gives it up. The setup's state is kept under the
 * home folder, which both clients share along with the service. The test also steps in from
 * outside, with a lock file and with changes to the service's store. The project's folder is
 * compared with its first state along the way, since the client must leave it as it was.
 */
import { existsSync, globSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { createTestProject } from "@orvane/init-prep/testing/create-test-project";
import { expect, test } from "vitest";
import { openFolder } from "./support/open-folder.ts";
import { signIn } from "./support/sign-in.ts";
import { type Client, startClient } from "./support/start-client.ts";
import { visitPage } from "./support/visit-page.ts";

test("a person begins a project from a folder, goes on with it after a crash, and gives it up", async () => {
  const { createRepo, git, root, write } = createTestProject();
  for (const name of ["lib", "harbor/api", "harbor/web", "old/harbor"]) createRepo(name);
  // Git refuses local paths for submodules unless told otherwise. The command stages two entries,
  // .gitmodules and lib, which the page later counts as "2 staged".
  git("harbor/api", "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", join(root, "lib"), "lib");
  // Puts a second working tree at harbor/web-hotfix, the one entry that the page later offers
  // unticked.
  git("harbor/web", "worktree", "add", "--quiet", "-b", "hotfix", "../web-hotfix");
  // The 1500 bytes of the plan appear later as "1.5 kB", and node_modules as a directory that is
  // left out.
  write({
    "empty/notes.md": "",
    "harbor/notes.md": "",
    "harbor/web/drafts/plan.md": "x".repeat(1_500),
    "harbor/web/node_modules/pkg/index.js": "",
  });
  const folder = join(root, "harbor");
  const home = join(root, "home");
  // Must come after all the preparation, as later comparisons expect exactly this state.
  const before = readFolder(folder);

  // Is disposed only at the end of the test, after the second client, so its service can serve
  // both.
  await using client = await startClient({ home });
  {
    const { page, shows } = await visitWorkbench(client);
    await client.controls.chooseMenuItem("File", "New Project…");
    await shows("Sign in to bring a project of yours to a machine.");
    await signIn(client, page);

    await page.click("button", "Choose a folder…");
    // The system's dialog opens a little after the click, and there is nothing to answer before
    // that.
    await client.waitFor(({ dialogs }) => dialogs.length > 0);
    await client.controls.answerDialog({ paths: [join(root, "empty")] });
    await shows("The selected project folder does not contain a supported Git repo.");
    await shows("A new project becomes one with: git init");
    await page.click("#path");
    await page.type("~/no such folder");
    await page.press("Enter");
    await shows("The selected project folder does not exist.");
    // The field keeps both the focus and the wrong path, so the person can correct it at once.
    await page.see(`document.activeElement.id === "path" && document.activeElement.value === "~/no such folder"`);
    await page.click("#path");
    await page.press("Control+a");
    await page.type(folder);
    await page.press("Enter");
    await shows("2 staged\n1 new");
    expect(
      await page.read(`[...document.querySelectorAll(".choice")].map((choice) =>
      [choice.querySelector("input").checked, choice.innerText.split("\\n")[0]])`),
    ).toEqual([
      [true, "api"],
      [true, "web"],
      [true, "notes.md"],
      [false, "web-hotfix"],
      [true, "Take it along"],
    ]);
    // The last name stays in the field, and the project starts under it. That is why another
    // folder called harbor is turned down later.
    for (const [name, answer] of [
      ["tidewatch", "Another machine is called tidewatch."],
      ["harbor!", 'Invalid alias "harbor!".'],
      ["harbor", ""],
    ] as const) {
      await page.click("#name");
      await page.press("Control+a");
      await page.type(name);
      await page.see(`document.querySelector("#name-note").innerText.startsWith(${JSON.stringify(answer)})`);
    }
    expect(readFolder(folder)).toEqual(before);

    await page.click("main button:enabled", "Start");
    await page.click("project-setup button", "Go on without them");
    await shows("Dependency, cache, or build directory");
    await page.click("summary", "drafts");
    await shows("1.5 kB");
    // Ends the client while the setup is under way, so that its state stays behind for the next
    // one.
    process.kill((await client.controls.state()).app.pid, "SIGKILL");
    await client.exited;
  }

  const [setup = ""] = globSync(join(home, ".forgebay-dev/accounts/*/projects/*/desktop-init"));
  const lock = join(setup, "desktop-init.lock.json");
  // The pid belongs to this test, a process that is alive, so the lock counts as held. The page
  // names the command, the folder and the pid from it.
  writeFileSync(lock, JSON.stringify({ pid: process.pid, cwd: folder, action: "upload" }));
  await using next = await startClient({ home, service: client.service });
  const { page, shows } = await visitWorkbench(next);
  await openFolder(page, folder);
  await shows(`fgb init upload in ${folder} (pid ${process.pid})`);
  rmSync(lock);
  // The keyboard focus has to move at once: a moment later, the person may be typing.
  const goBack = `[...document.querySelectorAll("main button")].find(({ innerText }) => innerText === "Choose another folder").click()`;
  // Reads the focus in a microtask right after the click, before a timer or a new frame could move
  // it.
  expect(await page.read(`${goBack}; Promise.resolve().then(() => document.activeElement.localName)`)).toBe("h1");
  await page.click("#path");
  await page.press("Control+a");
  await page.type(join(root, "old/harbor"));
  await page.press("Enter");
  await shows("Another project on its way is called harbor.");
  await page.click("main button", "Choose another folder");
  await page.click("main button", "harbor");
  await page.see(`document.querySelector("project-setup")`);
  // Another client makes a machine of the project.
  const { store } = client.service.control;
  // The fingerprint is the name of the project's folder under the home: for
  // ".../projects/abc/desktop-init" it would be "abc". This ties the machine to the setup.
  store.change(({ machines: [machine] }) => {
    machine!.alias = "pier";
    machine!.project.fingerprint = basename(dirname(setup));
  });
  await page.see(`document.querySelector("nav").innerText.includes("pier")`);
  // With a machine made of the project, the page offers to open it in place of giving up. The test
  // looks for this both right after the click and on coming back to the project.
  const offersMachine = () => page.see(`document.querySelector(".problem button")?.innerText === "Open pier"`);
  await page.click("main button", "Give up…");
  await offersMachine();
  await page.click("main button", "Another project");
  await page.click("main button", "harbor");
  await offersMachine();
  // Without the machine, the project can be given up again, this time with a confirmation.
  store.change(({ machines }) => void machines.shift());
  await page.see(`!document.querySelector("nav").innerText.includes("pier")`);
  await page.click("main button", "harbor");
  await page.click("main button", "Give up…");
  await page.click("dialog button", "Give up");
  await shows("Choose a folder…");
  expect(readFolder(folder)).toEqual(before);
  // Only the setup folder is gone. Its parent is still there, so the write below needs no mkdir.
  expect(existsSync(setup)).toBe(false);

  // Cleaning up after a deleted machine also removes what it has left here.
  writeFileSync(join(dirname(setup), "box.json"), JSON.stringify({ alias: "harbor" }));
  const cleanUp = page.ask(({ desktopForgebay }) => desktopForgebay.cleanupDestroyedProject({ alias: "harbor" }));
  expect(await cleanUp).toEqual({ ok: true, removedProjectDirs: 1, failedProjectDirs: [] });
  expect(existsSync(dirname(setup))).toBe(false);
});

async function visitWorkbench(client: Client) {
  const page = visitPage(client, await client.presented());
  // JSON.stringify escapes line breaks, so a text such as "2 staged\n1 new" can span two lines of
  // the page.
  const shows = (text: string) =>
    page.see(`document.querySelector("main").innerText.includes(${JSON.stringify(text)})`);
  return { page, shows };
}

/** Every file with its content. */
function readFolder(root: string): Record<string, string> {
  // Folders are listed with an empty content, so a new empty one shows as a difference. Reading as
  // latin1 gives one character per byte, which keeps binary files comparable.
  const paths = globSync("**/*", { cwd: root }).sort();
  return Object.fromEntries(
    paths.map((path) => [path, statSync(join(root, path)).isFile() ? readFileSync(join(root, path), "latin1") : ""]),
  );
}
