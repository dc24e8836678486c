/*
 * Drives the client's computer access from end to end, with the test playing both the person and
 * the agent. A temporary home and a service are set up first, then a client is started on them and
 * its page is wrapped in an object that can ask, answer and wait. Requests go in through a form on
 * the page, questions are answered in separate windows, and outcomes are read from the service's
 * store. The steps of a test build on each other: a permission given in one lets later requests
 * through without a window until it is taken back.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startService } from "@orvane/service/service";
import { expect, onTestFinished, test } from "vitest";
import { answerWindow } from "./support/answer-window.ts";
import { test as shellTest } from "./support/shell-test.ts";
import { signIn } from "./support/sign-in.ts";
import { type Client, startClient } from "./support/start-client.ts";
import { visitPage } from "./support/visit-page.ts";

/** A home folder and a service that stay when the client is restarted. */
async function setUpComputer() {
  const home = mkdtempSync(join(tmpdir(), "computer-"));
  const service = await startService();
  // Runs after the test function has ended, so its clients are already stopped when the service
  // closes and the folder goes. The retries help when a process that is just ending still touches
  // files there.
  onTestFinished(async () => {
    await service.close();
    rmSync(home, { recursive: true, maxRetries: 5 });
  });
  // Home and service are made outside `start`, so a second call finds what the first client left.
  // TMPDIR points into the home, so temporary files that follow it are removed with the folder.
  return { home, start: () => startClient({ home, service, env: { TMPDIR: home } }) };
}

/** The person at the computer, who plays the agents as well. */
async function visitComputer(client: Client) {
  const page = visitPage(client, await client.presented());
  // Yields undefined while there is no request at all, which `ask` relies on for the first one.
  const findRequest = () => client.service.control.store.model.computers.flatMap(({ requests }) => requests).at(-1);
  const person = {
    ...page,
    openComputer: () => page.click("nav a", "This computer"),
    /** Waits for what the page says of computer access. */
    seeStatus: (text: string) => page.see(`document.querySelector("[role=status]")?.innerText.startsWith("${text}")`),
    // Leaves the client ready for requests: it returns only when the status begins with "On:",
    // after the confirmation in a window of its own.
    async turnOn(): Promise<void> {
      await signIn(client, page);
      await person.openComputer();
      await page.click("button", "Turn on");
      await person.answer("Turn on computer access?", "Turn on");
      await person.seeStatus("On:");
    },
    // Returns as soon as a new request is in the store, not when it is answered, so that the
    // caller can answer it next.
    async ask(text: string, operation = "run"): Promise<void> {
      // Has to be read before the form is submitted. Otherwise a quick request could be taken for
      // the old one, and the wait below would not end.
      const before = findRequest();
      // JSON.stringify keeps quotes and backslashes of a command intact inside the script, while
      // the operation goes in bare and must be a plain word.
      await page.read(`(() => {
        const form = document.querySelector("[aria-label='Ask as an agent']");
        form.elements.operation.value = "${operation}";
        form.elements.text.value = ${JSON.stringify(text)};
        form.requestSubmit();
      })()`);
      await client.waitFor(() => findRequest() !== before);
    },
    answer: (title: string, button: string) => answerWindow(client, title, button),
    async takeBack(): Promise<void> {
      await page.click("button", "Take back");
      await page.see(`!document.body.innerText.includes("Always allowed")`);
    },
    /** The outcome of the agent's last request. */
    outcome: () => client.waitFor(() => findRequest()?.outcome),
  };
  return person;
}

const RUN = "Run this command";

test("a person allows and refuses agents' requests, and takes permissions back", async () => {
  const { home, start } = await setUpComputer();
  mkdirSync(join(home, "notes"));
  writeFileSync(join(home, "notes/a.txt"), "hello");
  await using client = await start();
  const person = await visitComputer(client);
  await person.turnOn();

  // Expects "/\n\n": pwd prints the slash, and the echo prints an empty line because the variable
  // is not passed on to the command. Exit code 3 still counts as a completed request.
  await person.ask("cd /; pwd; echo $ORVANE_SHELL_SOCKET; exit 3");
  await person.answer(RUN, "Allow");
  expect(await person.outcome()).toMatchObject({ kind: "completed", result: { stdout: "/\n\n", exitCode: 3 } });
  await person.ask("touch refused");
  await person.answer(RUN, "Deny");
  expect(await person.outcome()).toMatchObject({ kind: "denied" });
  // Commands start in the home folder, so a command that had run in spite of the refusal would
  // have left its file here.
  expect(existsSync(join(home, "refused"))).toBe(false);

  await person.ask("notes", "get");
  await person.answer("Copy this", "Allow for 3 hours");
  expect(await person.outcome()).toMatchObject({ kind: "completed", result: { name: "notes", fileCount: 1 } });
  // No window is answered here: the three hours granted for the copy cover a command too.
  await person.ask("echo again");
  expect(await person.outcome()).toMatchObject({ result: { stdout: "again\n" } });
  await person.takeBack();

  // What the service's settings allow counts here only once the person has confirmed it.
  const choose = async (choice: string) => {
    await person.click("[aria-label=Settings] button", choice);
    await person.see(`document.querySelector("[aria-label=Settings] [aria-pressed=true]").innerText === "${choice}"`);
  };
  await choose("Always allow");
  // Needs two answers in spite of "Always allow" in the settings: one to confirm that choice on
  // this computer, and one to grant the lasting permission.
  await person.ask("echo asks");
  await person.answer(RUN, "Confirm on this computer");
  await person.answer(RUN, "Allow until I turn it off");
  expect(await person.outcome()).toMatchObject({ result: { stdout: "asks\n" } });
  await person.ask("echo always");
  expect(await person.outcome()).toMatchObject({ result: { stdout: "always\n" } });
  await choose("Ask");
  // Going back to "Ask" also withdraws the permission granted above, so the next command has to
  // wait for an answer.
  await person.see(`!document.body.innerText.includes("Always allowed")`);
  await person.ask("echo waits");
  // The question must be open before access is turned off; the test is about a request that is
  // still waiting. It ends as denied, and its window closes, which leaves one window.
  await client.waitFor(({ windows }) => windows.some(({ title, visible }) => title.startsWith(RUN) && visible));
  await person.click("button", "Turn off");
  expect(await person.outcome()).toMatchObject({ kind: "denied" });
  await client.waitFor(({ windows }) => windows.length === 1);
});

shellTest("a paired phone answers while the screen is locked", async () => {
  const { start } = await setUpComputer();
  await using client = await start();
  const person = await visitComputer(client);
  await person.turnOn();
  await client.controls.changePower("lock");
  // With the screen locked and no phone paired, the request ends as "away" without anyone being
  // asked.
  await person.ask("echo nobody");
  expect(await person.outcome()).toMatchObject({ kind: "away" });

  await client.controls.changePower("unlock");
  await person.click("button", "Pair with this computer");
  await person.answer("Pair a phone?", "Allow");
  await person.see(`document.body.innerText.includes("may approve requests")`);
  await client.controls.changePower("lock");
  // The sleep keeps the command running until "Stop" is clicked. What it printed before that stays
  // in the result.
  await person.ask("echo from afar; sleep 60");
  await person.click("button", "Approve on the phone");
  // A person who comes back sees what runs, and stops it with one click.
  const { id } = await client.waitFor(({ notifications }) =>
    notifications.find(({ body }) => body?.startsWith("Running echo from afar")),
  );
  await client.controls.clickNotification(id, "Stop");
  expect(await person.outcome()).toMatchObject({
    kind: "stopped",
    result: { stdout: "from afar\n", signal: "SIGTERM" },
  });
});

test("a killed client's commands end, and the next client tells the agent and still has the permissions", async () => {
  const { home, start } = await setUpComputer();
  // Gives false before the file exists and an empty string while the shell has created it but not
  // yet written to it, so the wait goes on until the pid is there.
  const readPid = () => existsSync(join(home, "running")) && readFileSync(join(home, "running"), "utf8").trim();
  // In Linux's stat file the state follows the name in parentheses, so ") Z" marks a process that
  // has ended but has not been collected by its parent. It counts as not running.
  const isRunning = (pid: string) =>
    existsSync(`/proc/${pid}`) && !readFileSync(`/proc/${pid}/stat`, "utf8").includes(") Z");
  const first = await start();
  const person = await visitComputer(first);
  await person.turnOn();
  // The shell ignores SIGTERM, so a mere request to end would not stop it. It writes its own pid
  // for the test to watch.
  await person.ask("trap '' TERM; echo $$ > running; while true; do sleep 1; done");
  await person.answer(RUN, "Allow for 3 hours");
  const pid = await first.waitFor(readPid);
  expect(isRunning(pid)).toBe(true);
  // SIGKILL leaves the client no chance to end its commands itself.
  process.kill((await first.controls.state()).app.pid, "SIGKILL");
  await first.stop();

  await using client = await start();
  await client.waitFor(() => !isRunning(pid));
  const back = await visitComputer(client);
  expect(await back.outcome()).toMatchObject({ kind: "interrupted" });
  // Waits for the list of machines, which moves the links below it.
  await back.see(`document.querySelector("nav").innerText.includes("Sign out")`);
  await back.openComputer();
  await back.see(`document.body.innerText.includes("Always allowed until")`);
  // Runs without a question, since the permission for three hours has outlived the killed client.
  await back.ask("echo again");
  expect(await back.outcome()).toMatchObject({ result: { stdout: "again\n" } });
  await back.click("button", "Pause");
  await back.seeStatus("Paused");
  // Clicks the button directly, because `ask` would wait for a new request in the store. The text
  // is still in the field from the last `ask`.
  await back.click("form button", "Ask");
  await back.see(`document.querySelector(".notice")?.innerText.includes("is paused")`);
  expect(await back.read("document.querySelector('[name=text]').value")).toBe("echo again");
  await back.click("button", "Resume");
  await back.answer("Resume computer access?", "Resume");
  await back.seeStatus("On:");
});
