/*
 * Checks two things that people notice in a thread: that they can go on typing after they begin
 * one, and that a selection in command output survives new output. Both tests use one client,
 * signed in once before them. The first works through mouse and keyboard alone, while the second
 * changes the service's store directly and watches the page follow.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/sign-in.ts";
import { type Client, startClient } from "./support/start-client.ts";
import { type PageVisit, visitPage } from "./support/visit-page.ts";

let client: Client;
let workbench: PageVisit;

beforeAll(async () => {
  client = await startClient();
  workbench = visitPage(client, await client.presented());
  await signIn(client, workbench);
});
afterAll(() => client?.stop());

test("people can go on typing in the thread that they have begun, and their reply scrolls into view", async () => {
  await workbench.click("nav a", "tidewatch");
  await workbench.click(".composer .primary");
  await workbench.type("Let people zoom the tide chart with two fingers, as they zoom a map.");
  // Forty more lines make the message taller than the log, so that there is something to scroll.
  for (let line = 0; line < 40; line++) {
    await workbench.press("Shift+Enter");
    await workbench.type("-");
  }
  await workbench.press("Enter");
  await workbench.see(`document.activeElement.ariaLabel === "Reply"`);
  // The title is cut to 60 characters: 11 for "Let people ", 48 more and the ellipsis.
  expect(await workbench.read(`document.querySelector("h1").innerText`)).toMatch(/^Let people .{48}…$/);
  // Starts from the top, so that only the reply can bring the log to its end.
  await workbench.read(`document.querySelector(".log").scrollTo(0, 0)`);
  await workbench.type("And the legend?");
  await workbench.press("Enter");
  await workbench.see(`(() => {
    const { clientHeight, innerText, scrollHeight, scrollTop } = document.querySelector(".log");
    return innerText.includes("And the legend?") && scrollTop > 0 && scrollTop + clientHeight > scrollHeight - 2;
  })()`);
});

test("what is selected in a server's output stays selected while the server writes", async () => {
  const { store } = client.service.control;
  const { entries } = store.model.threads.find(({ title }) => title.startsWith("Why does the pool"))!;
  // Replaces the thread's second entry as a whole, with the full output so far.
  const print = (output: string) =>
    store.change(() => {
      entries[1] = { kind: "command", at: 0, command: "npm start", exitCode: null, output };
    });
  print("Starting.\nListening on 3000.\nReady.");
  await workbench.click("nav a", "Why does the pool");
  await workbench.click("summary", "npm start");
  // The click lands in the middle of the element, which is the second of three lines, and three
  // clicks select that line.
  await workbench.click("pre", "", { count: 3 });
  // Only the end of a long output is kept, so its beginning is cut off here.
  print("ing.\nListening on 3000.\nReady.\nGET /");
  await workbench.see(`document.querySelector("pre").innerText.includes("GET /")`);
  // The selected line now begins at character 5 instead of 10, so a selection kept by offsets
  // alone would show other text.
  expect(await workbench.read("getSelection().toString().trim()")).toBe("Listening on 3000.");
});
