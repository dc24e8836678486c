/*
 * Takes a project through the client's pages, from a folder in a test home to a running machine,
 * and compares what arrived with the source. `readPromise` reads the finished choices from the
 * review, `pickPromised` turns them into the expected files, and `readFiles` collects the contents
 * of both folders for the comparison. The first machine is killed during the upload, so the result
 * comes from a second attempt. Later the source databases lose their tables, after which the app's
 * answers depend on the machine's own copies, also across a restart.
 */
import { spawnSync } from "node:child_process";
import { readdirSync, readFileSync, readlinkSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { createTestHome } from "@orvane/init-prep/testing/create-test-home";
import { findMarkedProcesses } from "@orvane/shell/driver/marked-processes";
import { expect, test } from "vitest";
import { startPostgres } from "../../../tools/service/src/practice-machine/start-postgres.ts";
import { ANY_PORT } from "./support/any-port.ts";
import { fillProject, SECRET } from "./support/fill-project.ts";
import { openFolder } from "./support/open-folder.ts";
import { readPromise } from "./support/read-promise.ts";
import { shareCodex } from "./support/share-codex.ts";
import { signIn } from "./support/sign-in.ts";
import { startClient } from "./support/start-client.ts";
import { visitPage } from "./support/visit-page.ts";

/** Answers with what the project's databases hold. */
const APP = `
const query = (url) => require("node:child_process").execFileSync("psql", [url, "-Atc", "table items"], { encoding: "utf8" });
const answer = () => query(process.env.SHOP_URL) + query(process.env.REPORTS_URL);
require("node:http").createServer((_request, response) => response.end(answer())).listen(${ANY_PORT}, "localhost");
`;

/** Files that the person unticks, by their names in the review. */
const UNTICKED = ["api/production.pem", "notes/private.pem", "web/my-credentials.json"];

test("a project goes from its folder to a running machine, with all that the review has promised, and nothing else", {
  timeout: 300_000,
}, async () => {
  // `await using` disposes in reverse order when the test ends, so the client stops before the
  // database does.
  await using database = await startPostgres();
  const { PGHOST, PGPASSWORD, PGPORT, PGUSER } = database.env;
  // Makes a database with a table of one row and returns the line for an env file that leads to
  // it: `shop` gives a line that starts with `SHOP_URL=` and ends with a line break. That break
  // matters, because the page later types `PORT=4000` directly behind it.
  const createDatabase = async (name: string, item: string) => {
    await database.query("postgres", `create database ${name}`);
    await database.query(name, `create table items as select '${item}' as name`);
    return `${name.toUpperCase()}_URL=postgres://${PGUSER}:${PGPASSWORD}@${PGHOST}:${PGPORT}/${name}\n`;
  };
  const project = createTestHome();
  const { git, homeDir: home, projectRoot, write } = project;
  fillProject(project, "work/app");
  // The app needs two addresses from two places: `SHOP_URL` lies in the project, `REPORTS_URL` in
  // a settings folder outside it. `SECRET` is text that the machine's home must not contain at the
  // end.
  write({
    ".aws/credentials": SECRET,
    "settings/reports.env": await createDatabase("reports", "chart"),
    "work/app/api/.env": await createDatabase("shop", "anchor"),
    "work/app/api/package.json": JSON.stringify({ scripts: { dev: "node server.cjs" } }),
    "work/app/api/server.cjs": APP,
  });
  // A relative target counts from the folder of the link. From `work/app/web`, three steps up lead
  // to the home, so this link reaches `settings/reports.env`. The machine must get the text behind
  // it, not the link.
  symlinkSync("../../../settings/reports.env", join(projectRoot, "web/.env"));
  // Three steps up from `.claude/skills/review` are the home again, so this link leads from a
  // skill to the folder with `SECRET`. The search through the machine's home would find it if the
  // link were followed and its files copied.
  symlinkSync("../../../.aws", join(home, ".claude/skills/review/more"));

  await shareCodex(home);
  await using client = await startClient({ home });
  const { machines, store } = client.service.control;
  store.change((model) => {
    model.codexStepMs = 0;
  });
  const page = visitPage(client, await client.presented());
  const press = (button: string) => page.click("project-setup footer button:enabled", button);
  await signIn(client, page);
  await openFolder(page, projectRoot);
  await page.click("main button:enabled", "Start");
  await page.see(`document.querySelector(".scans")`);
  await page.click("project-setup button", "Start the scans");
  await page.click("[data-key=env_files] button", "Edit");
  await page.click(".file-editor textarea");
  // Moves the caret behind the last line, so that the typed text extends the file and leaves the
  // existing lines as they are.
  await page.press("Control+End");
  await page.type("PORT=4000");
  await page.click(".file-editor button", "Save");
  await page.see(`!document.querySelector(".file-editor")`);
  await page.click("project-choices .choice", "Slow build");
  for (const path of UNTICKED) await page.click(".review-item .choice", path);
  await page.click("untracked-files label", "deploy.sh");
  // Has to come after the last choice and before "Approve": the expected files below are derived
  // from what the pages say at this moment.
  const promise = await readPromise(page);
  await press("Approve");
  await press("Make the bundle");
  // Starts to watch before the upload, so that the phase can't pass unnoticed. The watcher ends
  // itself before it kills, because the second attempt goes through the same phase and its machine
  // has to survive.
  const stopWatching = store.watch(() => {
    if (store.model.initJobs[0]?.phase !== "extracting_and_staging") return;
    stopWatching();
    // Kills the first machine while it unpacks the bundle.
    const programs = findMarkedProcesses(`ORVANE_TEST_FILE=${process.env.ORVANE_TEST_FILE}`);
    // The mark limits the search to processes of this test file. SIGKILL can't be handled, so the
    // machine has no chance to tidy up.
    process.kill(programs.find(({ command }) => command.includes("machine-process.ts"))!.pid, "SIGKILL");
  });
  await press("Upload it");
  await press("Try again");
  await page.see(`document.querySelector("project-setup")?.innerText.includes("keeps no copy of the bundle")`);

  // The listing is recursive and gives relative paths, so "bundle" in the name of a file or of a
  // folder above it fails the check.
  const left = readdirSync(join(home, ".forgebay-dev/accounts"), { encoding: "utf8", recursive: true });
  expect(left.filter((path) => /bundle/.test(path))).toEqual([]);

  const machine = store.model.machines.find(({ alias }) => alias === "app")!;
  const machineHome = machines.homeOf(machine)!;
  const machineRoot = join(machineHome, "app");
  // The later entries override the spread ones: the password has lost its value, `api/.env` has
  // gained the typed line, and `web/.env` is a regular file where the source has a link. As the
  // whole records are compared, a surplus file on the machine fails the test just as a lacking one
  // does.
  expect(readFiles(machineRoot)).toEqual({
    ...pickPromised(readFiles(projectRoot), promise, ["api", "api/lib", "web"].flatMap(listTracked)),
    "api/settings.yml": "password:\n",
    "api/.env": `${readFileSync(join(projectRoot, "api/.env"), "utf8")}PORT=4000`,
    "web/.env": readFileSync(join(home, "settings/reports.env"), "utf8"),
  });
  expect(spawnSync("grep", ["-rlF", SECRET, machineHome]).stdout.toString()).toBe("");
  for (const repo of ["api", "web"]) {
    // Together these compare the index, the changes in the working tree and the commits of all
    // branches. Untracked files are left out, because the choices in the review decide about them.
    // The questions are split at spaces, so no argument may contain one.
    for (const question of ["status --porcelain --untracked-files=no", "diff --cached", "diff", "log --all"]) {
      // The machine's files may belong to another user, and git would refuse them.
      const ask = (root: string) => git(".", "-c", "safe.directory=*", "-C", join(root, repo), ...question.split(" "));
      expect(ask(machineRoot)).toBe(ask(projectRoot));
    }
  }
  const conversations = readFiles(join(machineHome, ".codex/sessions"));
  expect(conversations).toEqual(readFiles(join(home, ".codex/sessions")));
  // Guards the comparison above, which two empty folders would pass as well.
  expect(Object.values(conversations).join()).toContain("Why is the build slow?");

  // From here on, only the machine has copies of the data.
  for (const name of ["reports", "shop"]) await database.query(name, "drop table items");
  await press("Open app");
  const address = await page.see(`document.querySelector(".ports a")?.href`);
  // `psql -At` prints each row bare on its own line, and the app asks for the shop before the
  // reports: "anchor", then "chart".
  expect(await (await fetch(String(address))).text()).toBe("anchor\nchart\n");

  const url = machine.connections!.SHOP_URL!;
  await client.controls.chooseMenuItem("Machine", "Reboot (restart machine)…");
  await page.click("dialog button", "Restart");
  // The restarted app listens at another address. Leaving out the old one keeps a link from before
  // the restart from being taken for the new one.
  const next = await page.see(
    `[...document.querySelectorAll(".ports a")].find(({ href }) => href !== "${address}")?.href`,
  );
  expect(await (await fetch(String(next))).text()).toBe("anchor\nchart\n");
  // The address that agents got before the restart still works.
  expect(spawnSync("psql", [url, "-Atc", "table items"], { encoding: "utf8" }).stdout).toBe("anchor\n");

  // With `-z`, git separates paths by NUL and doesn't quote unusual names. The list also ends with
  // NUL, so the last part is empty and becomes the repository's own path, such as `api`. That does
  // no harm, as `readFiles` returns no folders.
  function listTracked(repo: string): string[] {
    const paths = git(join("work/app", repo), "ls-files", "-z").split("\0");
    return paths.map((path) => join(repo, path));
  }
});

/**
 * The project's files that a machine gets according to the pages. Adds the folder "notes", which is in no repository:
 * the review doesn't list all of its files.
 */
function pickPromised(
  files: Readonly<Record<string, string>>,
  { found, untracked }: Awaited<ReturnType<typeof readPromise>>,
  tracked: readonly string[],
): Record<string, string> {
  const stay = [...found, ...untracked].filter(({ travels }) => !travels);
  const travel = new Set([...tracked, ...[...found, ...untracked].map(({ path }) => path)]);
  // An unticked folder holds back all that is below it. The added slashes keep similar names
  // apart: with `web/dist` left behind, `web/dist/a.js` stays too, but `web/dist2` doesn't, since
  // `web/dist2/` doesn't start with `web/dist/`. In the other direction, a listed path adds just
  // itself.
  const isPromised = (path: string) =>
    (travel.has(path) || /^notes(?!\/node_modules)\//.test(path)) &&
    !stay.some((left) => `${path}/`.startsWith(`${left.path}/`));
  return Object.fromEntries(Object.entries(files).filter(([path]) => isPromised(path)));
}

/** All files and links but those of git and the client. */
function readFiles(folder: string): Record<string, string> {
  // A link to a folder doesn't count as a directory here, so it stays in the list and is compared
  // as a link.
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => !entry.isDirectory());
  return Object.fromEntries(
    entries.flatMap((entry) => {
      const place = join(entry.parentPath, entry.name);
      const path = place.slice(folder.length + 1);
      // Matches whole path segments at any depth: `api/.git/HEAD` is skipped, while
      // `api/.gitignore` is kept.
      if (/(^|\/)\.(git|forgebay)(\/|$)/.test(path)) return [];
      // Latin-1 maps each byte to one character, so binary files are compared exactly, too. A link
      // is represented by its target, which also works if that target doesn't exist.
      return [[path, entry.isSymbolicLink() ? `link to ${readlinkSync(place)}` : readFileSync(place, "latin1")]];
    }),
  );
}
