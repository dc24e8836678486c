/*
 * Checks sign-ins that begin in the workbench and go on in a system browser that the test drives.
 * One client and one workbench page serve all the tests, so order matters: the last test finds AWS
 * connected by the first, and it ends by quitting the client. Callback addresses are taken from
 * the URLs the client has opened, which lets the tests call its listeners directly.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { openWorkbench } from "./support/open-workbench.ts";
import { signIn } from "./support/sign-in.ts";
import { type Client, startClient } from "./support/start-client.ts";
import { choose, inSystemBrowser, SYSTEM_BROWSER } from "./support/system-browser.ts";
import { visitPage } from "./support/visit-page.ts";

let client: Client;
let workbench: Page;

beforeAll(async () => {
  client = await startClient({ env: { ORVANE_BROWSER: SYSTEM_BROWSER } });
  await signIn(client, visitPage(client, await client.presented()));
  workbench = await openWorkbench(client);
  await workbench.getByRole("link", { name: "Connections" }).click();
});
// The client is undefined if its start failed, and the cleanup must not hide that error behind
// another.
afterAll(() => client?.stop());

/**
 * Without an exact match, "Connect" would also fit a button called "Connect again".
 */
const press = (section: string, name: string) =>
  workbench.getByRole("region", { name: section }).getByRole("button", { name, exact: true }).click();

/** The address to which the latest sign-in redirects the browser at its end. */
async function readCallbackAddress(): Promise<string> {
  const { openedUrls } = await client.controls.state();
  return new URL(openedUrls.at(-1)!).searchParams.get("redirect_uri")!;
}

test.each([
  {
    section: "AWS",
    button: "Connect",
    refused: "AWS sign-in did not complete",
    accepted: "AWS sign-in complete",
    connected: "IAM Identity Center in us-east-1",
  },
  {
    section: "Google Cloud",
    button: "Connect",
    refused: "Google Cloud sign-in did not finish",
    accepted: "Google Cloud is connected",
    connected: "mira@orvane.example",
  },
  {
    section: "Tickets",
    button: "Sign in Codex",
    refused: "Authentication was not completed",
    accepted: "Authentication successful",
    connected: "Codex is signed in",
  },
])("a person connects $section in their browser after a refusal", async (texts) => {
  const { section, button } = texts;
  const region = workbench.getByRole("region", { name: section });

  await press(section, button);
  await inSystemBrowser(client, choose("Cancel", texts.refused));
  await region.getByText("The sign-in was refused. Try again.").waitFor();

  // Gives up in the workbench this time, once the browser shows the account page, and leaves that
  // page unanswered. The third attempt has to work in spite of it.
  await press(section, button);
  await inSystemBrowser(client, (page) => page.getByText("Mira Okafor").waitFor());
  await press(section, "Cancel");
  await press(section, button);
  await inSystemBrowser(client, choose("Mira Okafor", texts.accepted));
  await region.getByText(texts.connected, { exact: true }).waitFor();
  // The log must not hold the parameters of the sign-in addresses, such as state and code.
  expect(client.log()).not.toMatch(/state=|code=|code_/);
});

test("a forged callback ends the sign-in at an MCP server, and the next sign-in works", async () => {
  await press("Charts", "Sign in Claude");
  await inSystemBrowser(client, (page) => page.getByText("Mira Okafor").waitFor());
  // The address is the real one of the sign-in under way, but the state is not the one it began
  // with. The listener answers 400, and the workbench reports the attempt as ended.
  expect((await fetch(`${await readCallbackAddress()}?code=1&state=other`)).status).toBe(400);
  await workbench.getByText("The sign-in did not finish. Try again.").waitFor();
  await press("Charts", "Sign in Claude");
  await inSystemBrowser(client, choose("Mira Okafor", "Authentication successful"));
  await workbench.getByText("Claude is signed in").waitFor();
});

test("the client stops listening for a browser's callback when the person signs out or quits", async () => {
  // "Quit" has to come second, as it ends the client. After "Sign Out" the person signs in again
  // for that round.
  for (const end of ["Sign Out", "Quit"]) {
    const addresses: string[] = [];
    // Leaves two sign-ins of different kinds open at once, so both listeners have to be closed at
    // the end.
    for (const [section, button] of [
      ["AWS", "Connect again"],
      ["Tickets", "Sign in Claude"],
    ] as const) {
      await press(section, button);
      await inSystemBrowser(client, (page) => page.getByText("Mira Okafor").waitFor());
      addresses.push(await readCallbackAddress());
      // A 404 proves that something listens at this address; without it, the failed fetches below
      // would prove nothing.
      expect((await fetch(new URL("/", addresses.at(-1)))).status).toBe(404);
    }
    await client.controls.chooseMenuItem("File", end);
    if (end === "Quit") expect(await client.exited).toMatchObject({ code: 0 });
    for (const address of addresses)
      await vi.waitFor(() => expect(fetch(new URL("/", address))).rejects.toThrow("fetch failed"));
    if (end === "Sign Out") await signIn(client, visitPage(client, await client.presented()));
  }
});
