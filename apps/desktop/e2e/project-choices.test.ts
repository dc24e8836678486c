/*
 * Checks that choices about what goes to a machine survive a client that is killed. A first client
 * makes the choices in a project with signed commits, and a second one opens the same project with
 * the same home and service. Both read the choices with the same script, so the results can be
 * compared directly.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { createTestHome } from "@orvane/init-prep/testing/create-test-home";
import { expect, test } from "vitest";
import { openFolder } from "./support/open-folder.ts";
import { signIn } from "./support/sign-in.ts";
import { startClient } from "./support/start-client.ts";
import { visitPage } from "./support/visit-page.ts";

test("a person chooses what travels along, and finds the choice again after a crash", {
  timeout: 180_000,
}, async () => {
  const { homeDir: home, projectRoot, write } = createTestHome();
  write({ ".gitconfig": "[user]\n\tname = Mira\n\temail = mira@example.com\n" });
  const git = (...args: string[]) => execFileSync("git", ["-C", projectRoot, ...args]);
  execFileSync("git", ["init", "--quiet", projectRoot]);
  git("remote", "add", "origin", "git@git.example:app.git");
  // The project's author has chosen the signing key: the one with which Mira logs in to her servers.
  const key = join(home, ".ssh/id_ed25519");
  // The folder has to exist before `ssh-keygen` can write the key into it.
  mkdirSync(dirname(key));
  execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", "", "-f", key]);
  // Splits each setting into the name and value that `git config` takes: "gpg.format=ssh" becomes
  // "gpg.format" and "ssh".
  for (const setting of ["gpg.format=ssh", `user.signingKey=${key}`, "commit.gpgSign=true"])
    git("config", ...setting.split("="));
  // Names each checked choice by the text of its `bdi`, or by its input's value if it has none.
  // That is why "Claude hooks" and "create" can stand in one list.
  const readChoices = `[...document.querySelectorAll("project-choices .choice")]
    .filter((choice) => choice.querySelector("input").checked)
    .map((choice) => choice.querySelector("bdi")?.textContent ?? choice.querySelector("input").value)`;

  let chosen: unknown;
  await using client = await startClient({ home });
  {
    const page = visitPage(client, await client.presented());
    await signIn(client, page);
    await openFolder(page, projectRoot);
    await page.click("main button:enabled", "Start");
    await page.click("project-setup button", "Go on without them");
    await page.see(`document.querySelector("project-choices .ways")`);
    // The option to copy the key must name the very file that would leave the computer, as the
    // project's settings picked it.
    const copy = await page.read(`document.querySelector(".choice:has([value=copy])").innerText`);
    expect(copy).toContain(`The machine gets your private key ${key}.`);
    await page.click("project-choices .choice", "Claude hooks");
    await page.click("project-choices .choice", "Slow build");
    await page.click("project-choices .choice", "Sign with a new key");
    await page.click("project-choices button:enabled", "I've added it");
    await page.see(`document.querySelector("project-choices").innerText.includes("Registered with git.example.")`);
    chosen = await page.read(readChoices);
    expect(chosen).toEqual(expect.arrayContaining(["Claude hooks", "Slow build", "create"]));
    // SIGKILL can't be handled, so the client saves nothing on its way out, and only what it had
    // already written can come back. Waiting for the exit keeps two clients from using the same
    // home at once.
    process.kill((await client.controls.state()).app.pid, "SIGKILL");
    await client.exited;
  }

  // Reuses the service along with the home. The person isn't signed in again here, so the sign-in
  // has to survive the crash as well.
  await using next = await startClient({ home, service: client.service });
  const page = visitPage(next, await next.presented());
  await page.click("nav a", "New project");
  await page.click("main button", "app");
  await page.see(`document.querySelector("project-choices .ways")`);
  expect(await page.read(readChoices)).toEqual(chosen);
});
