/*
 * Tests how a person connects Codex and Claude accounts from the workbench, through the system
 * browser or with a device code. The tests share one client and one signed-in workbench, opened on
 * the Agents page before the first of them. A run of the table ends disconnected, which leaves the
 * page ready for the next. The last test quits the client, so nothing that needs it can follow.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { takeChatGptTurn } from "../src/agent-auth/testing/take-chatgpt-turn.ts";
import { openWorkbench } from "./support/open-workbench.ts";
import { shareCodex } from "./support/share-codex.ts";
import { signIn } from "./support/sign-in.ts";
import { type Client, startClient } from "./support/start-client.ts";
import { choose, inSystemBrowser, SYSTEM_BROWSER } from "./support/system-browser.ts";
import { visitPage } from "./support/visit-page.ts";

let client: Client;
let workbench: Page;

beforeAll(async () => {
  client = await startClient({ env: { NO_PROXY: "*", ORVANE_BROWSER: SYSTEM_BROWSER } });
  await signIn(client, visitPage(client, await client.presented()));
  workbench = await openWorkbench(client);
  await workbench.getByRole("link", { name: "Agents" }).click();
});
// The client is undefined if its start failed, and this hook shouldn't add a second error to that
// one.
afterAll(() => client?.stop());

test.each([
  {
    agent: "Codex",
    provider: "ChatGPT",
    refused: "ChatGPT sign-in didn’t finish",
    refusal: "ChatGPT didn’t approve the sign-in. Try again.",
    accepted: "Signed in to ChatGPT",
  },
  {
    agent: "Claude",
    provider: "Claude",
    refused: "Claude sign-in didn’t finish",
    refusal: "Claude sign-in returned without an authorization code. Connect again to retry.",
    accepted: "Claude sign-in received",
  },
])("a person connects $agent in their browser after a refusal, and disconnects it", async (texts) => {
  // The Codex run holds its turn until the test ends, even by a failure. For Claude there is
  // nothing to hold, and await using accepts null.
  await using _turn = texts.agent === "Codex" ? await takeChatGptTurn() : null;
  const section = workbench.getByRole("region", { name: texts.agent });
  const press = (name: string) => section.getByRole("button", { name, exact: true }).click();
  const signInButton = `Sign in with ${texts.provider}`;

  await press(signInButton);
  await inSystemBrowser(client, choose("Cancel", texts.refused));
  await section.getByText(texts.refusal).waitFor();

  await press(signInButton);
  // Leaves the browser's page without an answer, so that Cancel meets a sign-in that is still
  // pending. The next attempt has to work regardless.
  await inSystemBrowser(client, (page) => page.getByText("Mira Okafor").waitFor());
  await press("Cancel");
  await press(signInButton);
  await inSystemBrowser(client, choose("Mira Okafor", texts.accepted));
  await section.getByText(`${texts.provider} account mira@orvane.example`).waitFor();

  await press("Disconnect");
  await section.getByText("Not connected").waitFor();
  // An OAuth answer carries its state and code in the address, and neither may end up in the
  // client's log.
  expect(client.log()).not.toMatch(/state=|code=|sk-ant/);
});

test("a client that quits while a device code is shown leaves nothing running", async () => {
  await shareCodex(client.home);
  await workbench.getByRole("button", { name: "Use a device code" }).click();
  const code = await workbench.locator(".user-code").textContent();
  expect(code).toMatch(/^\w{4}-\w{5}$/);

  await client.controls.chooseMenuItem("File", "Quit");
  expect(await client.exited).toMatchObject({ code: 0 });
  expect(await client.leftProcesses()).toEqual([]);
  expect(client.log()).not.toContain(code);
});
