import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { createTestHome } from "@orvane/init-prep/testing/create-test-home";
import { findMarkedProcesses } from "@orvane/shell/driver/marked-processes";
import { expect, test } from "vitest";
import { startPostgres } from "../../../tools/service/src/practice-machine/start-postgres.ts";
import { openFolder } from "./support/open-folder.ts";
import { shareCodex } from "./support/share-codex.ts";
import { signIn } from "./support/sign-in.ts";
import { startClient } from "./support/start-client.ts";
import { visitPage } from "./support/visit-page.ts";

/** Answers with what the project's database holds. */
const APP = `
const query = () => require("node:child_process").execFileSync("psql", [process.env.DATABASE_URL, "-Atc", "table items"]);
require("node:http").createServer((_request, response) => response.end(query())).listen(0, "localhost");
`;

test("a project goes from its folder to a running machine, with all that belongs to it", {
  timeout: 300_000,
}, async () => {
  await using database = await startPostgres();
  await database.query("postgres", "create database shop");
  await database.query("shop", "create table items as select 'anchor' as name");
  const { PGHOST, PGPASSWORD, PGPORT, PGUSER } = database.env;
  const settings = `DATABASE_URL=postgres://${PGUSER}:${PGPASSWORD}@${PGHOST}:${PGPORT}/shop\n`;

  const { createRepo, git, homeDir: home, projectRoot, write } = createTestHome();
  createRepo("work/app", {
    ".gitignore": ".env\n",
    "package.json": JSON.stringify({ scripts: { dev: "node server.cjs" } }),
    "server.cjs": APP,
    "staged.txt": "1\n",
    "unstaged.txt": "1\n",
  });
  write({ "work/app/.env": settings, "work/app/staged.txt": "2\n", "work/app/untracked.txt": "New\n" });
  git("work/app", "add", "staged.txt");
  write({ "work/app/unstaged.txt": "2\n" });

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
  await page.press("Control+End");
  await page.type("PORT=4000");
  await page.click(".file-editor button", "Save");
  await page.see(`!document.querySelector(".file-editor")`);
  await page.click("project-choices .choice", "Slow build");
  await press("Approve");
  await press("Make the bundle");
  const stopWatching = store.watch(() => {
    if (store.model.initJobs[0]?.phase !== "extracting_and_staging") return;
    stopWatching();
    // The first machine dies with the bundle in its hands.
    const programs = findMarkedProcesses(`ORVANE_TEST_FILE=${process.env.ORVANE_TEST_FILE}`);
    process.kill(programs.find(({ command }) => command.includes("machine-process.ts"))!.pid, "SIGKILL");
  });
  await press("Upload it");
  await press("Try again");
  await page.see(`document.querySelector("project-setup")?.innerText.includes("keeps no copy of the bundle")`);

  const left = readdirSync(join(home, ".forgebay-dev/accounts"), { encoding: "utf8", recursive: true });
  expect(left.filter((path) => /bundle/.test(path))).toEqual([]);

  const machine = store.model.machines.find(({ alias }) => alias === "app")!;
  const machineHome = machines.homeOf(machine)!;
  const machineRoot = join(machineHome, "app");
  expect(readFiles(machineRoot)).toEqual({ ...readFiles(projectRoot), ".env": `${settings}PORT=4000` });
  for (const question of ["status --porcelain", "diff --cached", "diff", "log --all"]) {
    // The machine's files belong to somebody else.
    const ask = (root: string) => git(".", "-c", "safe.directory=*", "-C", root, ...question.split(" "));
    expect(ask(machineRoot)).toBe(ask(projectRoot));
  }
  const conversations = readFiles(join(machineHome, ".codex/sessions"));
  expect(conversations).toEqual(readFiles(join(home, ".codex/sessions")));
  expect(Object.values(conversations).join()).toContain("Why is the build slow?");

  // Only the machine's own is left.
  await database.query("shop", "drop table items");
  await press("Open app");
  const address = await page.see(`document.querySelector(".ports a")?.href`);
  expect(await (await fetch(String(address))).text()).toBe("anchor\n");

  await client.controls.chooseMenuItem("Machine", "Reboot (restart machine)…");
  await page.click("dialog button", "Restart");
  const next = await page.see(
    `[...document.querySelectorAll(".ports a")].find(({ href }) => href !== "${address}")?.href`,
  );
  expect(await (await fetch(String(next))).text()).toBe("anchor\n");
});

/** All files but those of git and the client. */
function readFiles(folder: string): Record<string, string> {
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const paths = entries.map((entry) => join(entry.parentPath, entry.name).slice(folder.length + 1));
  const own = paths.filter((path) => !/^\.(git|forgebay)\//.test(path));
  return Object.fromEntries(own.map((path) => [path, readFileSync(join(folder, path), "latin1")]));
}
