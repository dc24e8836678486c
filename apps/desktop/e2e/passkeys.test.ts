/*
 * Plays a person who answers passkey windows, for requests that come from a site and for requests
 * put directly into the service's store. One signed-in client serves both tests, so each has to
 * end without a prompt window that could disturb what follows. A prompt shows up as a second
 * window next to the workbench, and the tests follow it through the client's list of windows and
 * pages.
 */
import { afterAll, beforeAll, expect, vi } from "vitest";
import { answerWindow } from "./support/answer-window.ts";
import { test } from "./support/shell-test.ts";
import { signIn } from "./support/sign-in.ts";
import { type Client, startClient } from "./support/start-client.ts";
import { type PageVisit, visitPage } from "./support/visit-page.ts";

let client: Client;
let workbench: PageVisit;

beforeAll(async () => {
  // An installed client loads the workbench over https, like the sites.
  client = await startClient({ packaged: true });
  workbench = visitPage(client, await client.presented());
  await signIn(client, workbench);
  await workbench.click("button", "Browser");
});
// The client is still undefined here if starting it failed, hence the `?.`.
afterAll(() => client?.stop());

const atSite = (button: string) => workbench.click(".site button", button);
const siteSays = (text: string) => workbench.see(`document.querySelector(".site").innerText.includes("${text}")`);

const consent = (button: string) => answerWindow(client, "Enable remote browser passkeys?", button);
const ceremony = (button: string) => answerWindow(client, "Remote browser passkey", button);
/**
 * Holds once no second window is left and each page belongs to the main window or one of its
 * views. The check on pages also catches one that outlives its window.
 */
const onlyWorkbench = () =>
  client.waitFor(({ pages, windows: [main, ...others] }) => {
    const own = [main?.page, ...(main?.views ?? []).map(({ page }) => page)];
    return others.length === 0 && pages.every(({ id }) => own.includes(id));
  });

test("a person makes a passkey for a site on the machine and signs in with it, having refused first", async () => {
  await atSite("Make a passkey");
  await consent("Not now");
  await siteSays("No passkey was used.");
  // The refusal is remembered: this second request waits at the site, and no window opens for it
  // until the setting is reset.
  await atSite("Make a passkey");
  await siteSays("Waiting for your passkey");
  await onlyWorkbench();

  // After the reset, the client asks for consent again, also for the request that already waits.
  await workbench.ask(({ desktopTerminalSettings }) => desktopTerminalSettings.editor.resetSection("appBrowser"));
  await consent("Enable passkeys");
  await ceremony("Create passkey");
  await siteSays("Your passkey is ready.");

  await atSite("Sign in with a passkey");
  await ceremony("Cancel");
  await siteSays("No passkey was used.");
  await atSite("Sign in with a passkey");
  await ceremony("Use passkey");
  await siteSays("Signed in as Mira Okafor");
  await onlyWorkbench();
});

test("passkey prompts open one by one, and close when answered, expired, disallowed or after a reload", async () => {
  const { store } = client.service.control;
  // Queues a request as the service would hold it. The site doubles as prompt ID and origin, and
  // `rpId` goes into the options only when a caller passes it. Without a lifetime, a request lasts
  // 115 seconds, long enough not to expire while other prompts are answered.
  const ask = (site: string, { lifetimeMs = 115_000, ...options }: { lifetimeMs?: number; rpId?: string } = {}) =>
    store.change(({ passkeyPrompts }) => {
      const optionsJson = JSON.stringify({ challenge: Buffer.from(`for ${site}`).toString("base64url"), ...options });
      passkeyPrompts.push({
        ...{ promptId: site, instanceId: "inst-harbor-api", operation: "get", origin: site, optionsJson },
        ...{ createdAt: Date.now(), expiresAt: Date.now() + lifetimeMs, isTaken: false },
      });
    });
  const isAsked = (site: string) =>
    client.waitFor(({ windows }) => windows.length === 2 && windows[1]?.visible && windows[1].url === `${site}/`);
  const allow = (passkeyForwarding: boolean) =>
    workbench.ask(
      ({ desktopTerminalSettings }, values) => desktopTerminalSettings.editor.update({ section: "appBrowser", values }),
      { passkeyForwarding },
    );
  await allow(true);

  // The next two requests arrive while this one is open. After "Cancel", the window must move on
  // to the third: the second has a plain http origin and is passed over. The third names an `rpId`
  // of another domain, so it fails although the person agrees to it.
  ask("https://first.example");
  await isAsked("https://first.example");
  ask("http://plain.example");
  ask("https://thief.example", { rpId: "tide-club.example" });
  await ceremony("Cancel");
  await isAsked("https://thief.example");
  await ceremony("Use passkey");
  await client.waitForLog('origin="https://thief.example" operation=get status=failed reason=failed');
  await onlyWorkbench();
  await vi.waitFor(() => expect(store.model.passkeyPrompts).toEqual([]));

  // Nobody answers this one. It has to leave the store, and its window has to close, once its 3
  // seconds are over.
  ask("https://slow.example", { lifetimeMs: 3_000 });
  await vi.waitFor(() => expect(store.model.passkeyPrompts).toEqual([]));
  await onlyWorkbench();

  ask("https://patient.example");
  await isAsked("https://patient.example");
  // Turning the setting off closes the window but doesn't answer the request, so turning it on
  // again brings up the same one.
  await allow(false);
  await onlyWorkbench();
  await allow(true);
  await isAsked("https://patient.example");
  await client.controls.chooseMenuItem("View", "Reload");
  await onlyWorkbench();
  // The request is unanswered, and another client can take it.
  await vi.waitFor(() => expect(store.model.passkeyPrompts).toMatchObject([{ isTaken: false }]));
});
