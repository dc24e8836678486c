/*
 * Tests the agents' terminals in the client: that a conversation is found again after a reload or
 * a reopening, that a local picture reaches the machine, and that terminal processes end when they
 * should. start puts a Codex CLI in a fresh home folder, launches a client on it and returns
 * helpers. The folder's path also marks the processes that findRenderers looks for, which keeps
 * those of other homes out of the counts. After each test the client is stopped before the folder
 * is deleted.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import { findMarkedProcesses } from "@orvane/shell/driver/marked-processes";
import { afterEach, expect, test } from "vitest";
import { shareSmallCodex } from "../src/codex-terminal/testing/share-small-codex.ts";
import { shareTestCodex } from "../src/managed-codex/testing/install-test-codex.ts";
import { signIn } from "./support/sign-in.ts";
import { type Client, startClient } from "./support/start-client.ts";
import { visitPage } from "./support/visit-page.ts";

let home: string;
let client: Client | undefined;
afterEach(async () => {
  await client?.stop();
  // The retries cover a process that still writes to the folder for a moment after the stop.
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/** Starts a client with this Codex CLI and signs Mira in. */
async function start(shareCodex: typeof shareSmallCodex | typeof shareTestCodex) {
  home = mkdtempSync(join(tmpdir(), "desktop-"));
  const accountScope = createForgebayAccountScope({ viewerUserId: "user_mira" });
  // The CLI has to be in place before the client starts, and in the scope of the user whom signIn
  // signs in.
  await shareCodex({ accountScope, homeDir: home, isPackaged: false });
  // With NO_COLOR, the CLI draws no colours.
  client = await startClient({ home, env: { NO_COLOR: undefined } });
  client.service.control.store.change((model) => {
    model.codexStepMs = 0;
  });
  const page = visitPage(client, await client.presented());
  await signIn(client, page);
  return {
    client,
    page,
    /** Waits for a text, regardless of the screen's line breaks. */
    shows: (text: string) =>
      page.see(`document.querySelector(".terminal-pane")?.innerText.replaceAll("\\n", "").includes("${text}")`),
    /** The command lines of the processes that run for terminals on this computer. */
    findRenderers: () => findMarkedProcesses(`CODEX_HOME=${home}`).map(({ command }) => command),
  };
}

test("a person talks to an agent in its terminal and finds it again; no process outlives the terminal", async () => {
  const { client, findRenderers, page, shows } = await start(shareTestCodex);
  const say = async (text: string) => {
    // Each wait guards the next input: text typed before the prompt is up could get lost, and
    // Enter could overtake the text.
    await shows("Ask Codex to do anything");
    await page.type(text);
    await shows(text);
    await page.press("Enter");
    await shows("I am the practice model");
  };
  await page.click("nav a", "Retry webhooks");
  await page.click("button", "Terminal");
  await say("Is anyone there?");
  await page.see(`document.querySelector(".xterm-rows span[style*='color:#']")`);
  await page.click("nav a", "Zoom the chart");
  await say("And here?");
  // Two terminals with two processes each: switching to the second thread hasn't ended the first
  // one's.
  expect(findRenderers()).toHaveLength(4);

  // Any website can try to connect to the terminal's address.
  const [, url] = /--remote (ws:\S+)/.exec(findRenderers()[0]!)!;
  // The promise resolves in either case, so a listener that accepts the page shows up as "open"
  // and not as a timeout.
  const knock = `new Promise((resolve) => {
    const socket = new WebSocket("${url}");
    socket.onopen = () => resolve("open");
    socket.onerror = () => resolve("refused");
  })`;
  expect(await page.read(knock)).toBe("refused");

  await page.click("a", "New thread");
  await page.click(".composer textarea");
  await page.type("Not in the terminal");
  await page.press("Enter");
  await page.see(`document.querySelector(".log")?.innerText.includes("Not in the terminal")`);
  await client.controls.chooseMenuItem("View", "Reload");
  await page.click("nav a", "Retry webhooks");
  await shows("Is anyone there?");
  await page.type("/new");
  await shows("/new");
  await page.press("Enter");
  await page.see(`!document.querySelector(".terminal-pane").innerText.includes("Is anyone there?")`);
  await shows("Ask Codex to do anything");
  // Codex runs input after an exclamation mark as a shell command. The typed line holds the sum
  // unsolved, so "42 apples" can come only from the output.
  await page.type("!echo $((6 * 7)) apples");
  await page.press("Enter");
  await shows("42 apples");
  await client.controls.chooseMenuItem("Machine", "Reset (stop processes)…");
  await page.click("dialog button", "Stop processes");
  await shows("Codex has ended on harbor-api.");
  await page.click("button", "Open again");
  await shows("Codex on harbor-api");
  await shows("42 apples");
  // "Stop processes" has ended the terminal. A later change of the service's data must not end the new one, too.
  client.service.control.store.change(() => {});
  await say("Or here?");
  await page.click("button", "Put to sleep");
  await shows("The Codex connection to this forgebay closed.");
  // Sleep ends this terminal's pair of processes and leaves the other terminal's pair running.
  await expect.poll(findRenderers).toHaveLength(2);
  await page.click("button", "Open again");
  await shows("Codex on harbor-api");
  await shows("Or here?");
  await page.click("button", "Sign out");
  await expect.poll(findRenderers).toEqual([]);
  // Tries the terminal's old address over HTTP. The request has to fail, as nothing may listen
  // there after signing out.
  await expect(fetch(url!.replace("ws", "http"))).rejects.toThrow();
});

test("a local picture reaches the machine's agent, and a killed client leaves no terminal running", async () => {
  const { client, findRenderers, page, shows } = await start(shareSmallCodex);
  await page.click("nav a", "Retry webhooks");
  await page.click("button", "Terminal");
  await shows("Begun.");
  await page.type("copy this");
  await page.press("Enter");
  // What the program in the terminal copies has to reach this computer's clipboard.
  await client.waitFor(({ clipboard }) => clipboard.text === "this");
  const picture = await client.picture(1);
  writeFileSync(join(home, "window.png"), picture);
  await page.type("picture window.png");
  await page.press("Enter");
  await shows("The machine has it at ");
  // Line breaks go first, because the terminal wraps a long path and the pattern below stops at
  // white space.
  const text = String(await page.read(`document.querySelector(".terminal-pane").innerText.replaceAll("\\n", "")`));
  // The client changes the machine's path so that it leads to no file here.
  const [, path] = /has it at \/dev\/null(\S+\.png)/.exec(text)!;
  // From "/dev/null/tmp/a.png" the pattern takes "/tmp/a.png". The test's machine keeps its files
  // on this computer, so the copy can be compared byte by byte.
  expect(readFileSync(path!).equals(picture)).toBe(true);

  expect(findRenderers()).toHaveLength(2);
  // SIGKILL leaves the client no chance to clean up, so the terminal's two processes have to end
  // without its help.
  process.kill((await client.controls.state()).app.pid, "SIGKILL");
  await expect.poll(findRenderers).toEqual([]);
});
