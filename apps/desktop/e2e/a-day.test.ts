/*
 * Runs one long story against the desktop client and a service started in the test, twice over the
 * same home folder. The first part signs in, sets up a project, edits it, talks to an agent,
 * allows a command and uses a passkey, then quits; the second starts both anew and checks what was
 * kept. startDay builds each part and hands out helpers bound to its client and page. The steps
 * build on one another: the address that reads fetches, for example, comes from the page and
 * exists once the project's application has opened.
 */
import { rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { createTestHome } from "@orvane/init-prep/testing/create-test-home";
import { startService } from "@orvane/service/service";
import { expect, onTestFinished } from "vitest";
import { installTestCodex } from "../src/managed-codex/testing/install-test-codex.ts";
import { ANY_PORT } from "./support/any-port.ts";
import { openFolder } from "./support/open-folder.ts";
import { shareCodex } from "./support/share-codex.ts";
import { test } from "./support/shell-test.ts";
import { startClient } from "./support/start-client.ts";
import { choose, inSystemBrowser, SYSTEM_BROWSER } from "./support/system-browser.ts";
import { visitEditor } from "./support/visit-editor.ts";
import { visitPage } from "./support/visit-page.ts";

/**
 * Reads the file for each request, so a save in the editor changes the next response without a
 * restart. The path is relative, so the server has to start in the project's folder.
 */
const SERVER = `
require("node:http")
  .createServer((_request, response) => response.end(require("node:fs").readFileSync("greeting.txt")))
  .listen(${ANY_PORT}, "localhost");
`;

test("a person works a day with the client, and finds everything where it was the next morning", async () => {
  const { createRepo, homeDir: home, projectRoot } = createTestHome();
  createRepo("work/app", {
    "package.json": JSON.stringify({ scripts: { dev: "node server.cjs" } }),
    "greeting.txt": "Good morning",
    "server.cjs": SERVER,
  });
  await shareCodex(home);
  // The block ends the first day: leaving it, even by a failed step, runs the dispose method of
  // startDay, so that client and service are stopped before the second start uses the same folder.
  {
    await using day = await startDay(home);
    const { client, page, answer, choosesMira, reads, shows } = day;

    await page.click("a, button", "Sign in");
    await page.click("button", "Continue");
    await choosesMira("Signed in to Orvane");
    await page.see(`document.querySelector("nav").innerText.includes("Sign out")`);
    await page.click("nav a", "Agents");
    await page.click("button", "Sign in with Claude");
    await choosesMira("Claude sign-in received");
    await shows("Claude account mira@orvane.example");
    // Turns Claude off. The second morning expects this checkbox still to be unticked.
    await page.click("label", "Claude");

    await openFolder(page, projectRoot);
    // Matches enabled buttons, so a step that isn't ready yet doesn't get pressed.
    const take = (step: string) => page.click("main footer button:enabled", step);
    for (const step of ["Start", "Start the scans", "Approve"]) await take(step);
    // The page doesn't say "none": new env files that git doesn't ignore travel with the other new files.
    await shows("Env filesNothing that git ignores");
    for (const step of ["Make the bundle", "Upload it", "Open app"]) await take(step);
    const { machines, store } = client.service.control;
    const machineHome = machines.homeOf(store.model.machines.find(({ alias }) => alias === "app")!)!;
    // Registered as soon as the folder is known, so that it goes even if a later step fails. The
    // hook runs after the test function, when client and service have stopped.
    onTestFinished(() => rmSync(dirname(machineHome), { recursive: true, force: true, maxRetries: 5 }));
    expect(await reads()).toBe("Good morning");

    await page.click("button", "Editor");
    const editor = await visitEditor(client, page, `document.querySelector("nav").innerText.includes("greeting.txt")`);
    await editor.click("nav a", "greeting.txt");
    await editor.see(`document.querySelector("textarea").value === "Good morning"`);
    await editor.click("textarea");
    await editor.press("Control+a");
    await editor.type("Good evening");
    await editor.press("Control+s");
    // Polls, because the key press can return before the editor's save has reached the file.
    await expect.poll(reads).toBe("Good evening");
    await page.click("button", "Editor");

    await page.click("nav a", "Set up the project");
    await page.click("button", "Terminal");
    await shows("Ask Codex to do anything");
    await page.type("Is anyone there?");
    // Once the typed text is on the screen, Enter can't overtake it.
    await shows("Is anyone there?");
    await page.press("Enter");
    await shows("I am the practice model");
    await page.click("button", "Terminal");
    await page.click("button", "Attach files…");
    // The file dialog has to be open before the test can answer it.
    await client.waitFor(({ dialogs }) => dialogs.length > 0);
    await client.controls.answerDialog({ paths: [join(projectRoot, "greeting.txt")] });
    await page.see(`document.querySelector(".attachments li")?.innerText.includes("Ready")`);
    await page.click(".composer textarea");
    await page.type("Translate this.");
    await page.press("Enter");
    await page.see(`document.querySelector(".arrived-attachment")`);

    await page.click("nav a", "This computer");
    await page.click("button", "Turn on");
    await answer("Turn on computer access?", "Turn on");
    await shows("On: agents can ask");
    await page.click("form [name=text]");
    // The shell expands $HOME, so seeing the home folder's path in the output proves that the
    // command ran with the test's home, and not just that its text was displayed.
    await page.type("echo from $HOME");
    await page.click("form button", "Ask");
    await answer("Run this command", "Allow");
    await shows(`from ${home}`);

    await page.click("nav a", "app");
    await page.click("button", "Browser");
    await page.click(".site button", "Make a passkey");
    await answer("Enable remote browser passkeys?", "Enable passkeys");
    await answer("Remote browser passkey", "Create passkey");
    await page.click(".site button", "Sign in with a passkey");
    await answer("Remote browser passkey", "Use passkey");
    await shows("Signed in as Mira Okafor");

    await page.click("nav button", "Dark");
    await client.controls.changePower("sleep");
    await client.controls.changePower("wake");
    // The application's address must still answer after the computer has slept.
    await expect.poll(reads).toBe("Good evening");
    await page.click("nav a", "Set up the project");
    await page.see(`document.querySelector(".arrived-attachment")`);

    // Quitting through the menu lets the client end by itself. Its exit code is checked here,
    // before the block's disposal calls stop.
    await client.controls.chooseMenuItem("File", "Quit");
    expect(await client.exited).toMatchObject({ code: 0 });
  }

  // This part neither signs in nor sets anything up, so what it finds has to come from what the
  // first day left behind.
  await using day = await startDay(home);
  const { page, reads, shows } = day;
  await page.see(`document.documentElement.dataset.theme === "dark"`);
  await page.see(`document.querySelector(".arrived-attachment")`);
  await page.click("button", "Browser");
  await shows("Signed in as Mira Okafor");
  await expect.poll(reads).toBe("Good evening");
  await shows("Is anyone there?");
  await page.click("nav a", "Agents");
  // The comparison with false matters: a missing checkbox gives undefined, which must not pass for
  // an unticked one.
  await page.see(`document.querySelector("[aria-label=Claude] input")?.checked === false`);
  await page.click("nav a", "This computer");
  await shows("On: agents can ask");
});

/** Starts the client and its service, which both keep their data in this home folder. */
async function startDay(home: string) {
  const memoryFile = join(home, "service.json");
  const service = await startService({ installCodex: installTestCodex, memoryFile });
  service.control.store.model.codexStepMs = 0;
  const client = await startClient({ service, home, env: { ORVANE_BROWSER: SYSTEM_BROWSER } });
  const page = visitPage(client, await client.presented());
  return {
    client,
    page,
    /** Waits for a text, regardless of the line breaks on a terminal's screen. */
    shows: (text: string) =>
      page.see(`document.querySelector("main")?.innerText.replaceAll("\\n", "").includes(${JSON.stringify(text)})`),
    /** The response of the project's application on localhost. */
    reads: async () => (await fetch(String(await page.see(`document.querySelector(".ports a")?.href`)))).text(),
    choosesMira: (heading: string) => inSystemBrowser(client, choose("Mira Okafor", heading)),
    /** Presses a button in one of the client's own windows, once the window no longer ignores clicks. */
    async answer(title: string, button: string): Promise<void> {
      // Takes the first visible window whose title begins with the text; waitFor hands back what
      // its callback found.
      const { page: id } = await client.waitFor(({ windows }) =>
        windows.find((window) => window.title.startsWith(title) && window.visible),
      );
      const card = visitPage(client, id);
      await card.see(`!document.body.classList.contains("arming")`);
      await card.click("button", button);
    },
    async [Symbol.asyncDispose]() {
      // The client goes first, while the service it's connected to still runs.
      await client.stop();
      await service.close();
    },
  };
}
