/*
 * Builds a table of named routines that each drive the running desktop client through one kind of
 * work and then undo or leave it, so that a round can be repeated. Clicks and keys go through the
 * page visit, menus, dialogs and power changes through the client's controls, and the far side is
 * reached through the service's control object. The routines wait for a visible result or a state
 * before they go on, using a few shared helpers. They all act on the same window, so they have to
 * run one after another, and each relies on the place where the one before it stopped.
 */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { rmSync, writeFileSync } from "node:fs";
import { connect } from "node:net";
import { join } from "node:path";
import { answerWindow } from "../../../apps/desktop/e2e/support/answer-window.ts";
import type { Client } from "../../../apps/desktop/e2e/support/start-client.ts";
import { visitEditor } from "../../../apps/desktop/e2e/support/visit-editor.ts";
import { type PageVisit, visitPage } from "../../../apps/desktop/e2e/support/visit-page.ts";
import { approveProject } from "../approve-project.ts";
import { chooseAccount } from "../choose-account.ts";

/**
 * The round number serves only to make file and project names differ between rounds; habits that
 * need no such name leave the parameter out.
 */
export type Habit = (round: number) => Promise<void>;

/** What a person does with the client all day. Each habit begins and ends at harbor-api, with Mira signed in. */
export function createHabits({ client, echoPort, folder, page }: HabitsDeps): Record<string, Habit> {
  const { controls } = client;
  const { backend, controlPlane, machines, store } = client.service.control;
  // Both values pass through JSON.stringify to become valid string literals in the page's script,
  // even with quotes in them. Only the first element that matches is looked at, and a missing one
  // gives undefined instead of an error.
  const shows = (selector: string, text: string) =>
    page.see(`document.querySelector(${JSON.stringify(selector)})?.innerText.includes(${JSON.stringify(text)})`);
  // Waits for the heading as well, so that the next step doesn't act on the details of the machine
  // shown before.
  const select = async (alias: string) => {
    await page.click("nav a", alias);
    await shows(".details h2", alias);
  };

  /** Waits for a visible view over the workbench. */
  const findView = (address: string) =>
    client.waitFor(
      ({ windows }) => windows[0]?.views.find(({ url, visible }) => visible && url.includes(address)),
      180_000,
    );

  return {
    async accounts() {
      // Mira comes last, because the other habits need her account.
      for (const name of ["Tomás Reyes", "Mira Okafor"]) {
        await controls.chooseMenuItem("File", "Sign Out");
        await shows("nav", "You are looking at a sample workspace.");
        await page.click("nav button", "Sign in");
        // Noted before the click, so that the new address can be told from those of earlier
        // sign-ins: with 4 addresses so far, the wait below is for index 4.
        const { openedUrls } = await controls.state();
        await page.click("main button", "Continue");
        const address = await client.waitFor((state) => state.openedUrls[openedUrls.length]);
        await chooseAccount(address, name);
        await shows("nav .side-foot", name);
      }
    },

    async machines() {
      for (const alias of ["tidewatch", "harbor-api"]) {
        await select(alias);
        await shows(".ports", `localhost:${echoPort}`);
        // Stays open here, so the client has to close it.
        const connection = connect(echoPort, "127.0.0.1").on("error", () => {});
        connection.write("Are you there?");
        // An answer proves that the connection reaches through to the machine. An error before it
        // rejects here, although the listener above ignores errors; later ones, as when the client
        // closes the connection, are dropped.
        await once(connection, "data");
      }
    },

    async editor() {
      await page.click("button", "Editor");
      await visitEditor(client, page);
      await page.click("button", "Editor");
    },

    async terminals() {
      await page.click("nav a", "Retry webhooks");
      // After a reload, the terminal is open already.
      if (!(await page.read(`Boolean(document.querySelector(".terminal-pane"))`)))
        await page.click("button", "Terminal");
      await shows(".terminal-pane", "Ask Codex to do anything");
      await page.click("nav a", "Zoom the chart");
      await shows(".terminal-pane", "Ask Codex to do anything");
      await page.click("button", "Terminal");
      await select("harbor-api");
    },

    async windows() {
      // Light comes last, so each round starts from the same theme and both changes are real ones.
      for (const theme of ["Dark", "Light"]) {
        await controls.chooseMenuItem("File", "Settings…");
        const { id, page: settingsPage } = await client.waitFor(({ windows }) =>
          windows.find(({ url }) => url.includes("settings-window")),
        );
        await visitPage(client, settingsPage).click("label", theme);
        await page.see(`document.documentElement.dataset.theme === "${theme.toLowerCase()}"`);
        await controls.closeWindow(id);
        // Without this, the search for the settings window in the next pass could still find the
        // one that is closing.
        await client.waitFor(({ windows }) => windows.length === 1);
      }
      await controls.chooseMenuItem("Machine", "Reset (stop processes)…");
      await page.click("dialog button", "Cancel");
      await page.press("Control+f");
      const findBar = visitPage(client, (await findView("find-bar")).page);
      // The key press below must reach the search field, so it has to have the focus first.
      await findBar.see(`document.activeElement?.id === "query"`);
      await findBar.press("Escape");
      // While there is no window, this is undefined and the wait goes on; a window without views
      // passes.
      await client.waitFor(({ windows }) => windows[0]?.views.every(({ visible }) => !visible));
      await controls.chooseMenuItem("View", "Reload");
    },

    async files(round) {
      const path = join(folder, `measured ${round}.bin`);
      // Fills 2,000,000 bytes with the round's number, modulo 256, so successive rounds attach
      // different contents: round 3 gives bytes of 3, and round 259 gives them again.
      writeFileSync(path, Buffer.alloc(2_000_000, round));
      await page.click("button", "Attach files…");
      await client.waitFor(({ dialogs }) => dialogs.length > 0);
      await controls.answerDialog({ paths: [path] });
      await shows(".attachments", "Ready");
      await page.click(".composer textarea");
      await page.type("Compare these.");
      await page.press("Enter");
      await shows(".arrived-attachment", "measured");
      // Deleted only once the attachment has arrived, since the client may read the file until
      // then.
      rmSync(path);
      await select("harbor-api");
    },

    async projects(round) {
      const name = `quay-${round}`;
      const project = join(folder, name);
      execFileSync("git", ["init", "--quiet", project]);
      writeFileSync(join(project, "package.json"), "{}");
      await approveProject(page, project, "Start the scans");
      for (const step of ["Make the bundle", "Upload it", "Open "]) {
        await page.click("project-setup footer button:enabled", step);
      }
      await shows(".details h2", name);
      await controls.chooseMenuItem("File", "Delete This Project…");
      await page.click("dialog button", "Delete");
      // Asks the service's own data, not the window, whether the machine is gone. The folder is
      // removed only after that.
      await client.waitFor(() => store.model.machines.every(({ alias }) => alias !== name));
      rmSync(project, { recursive: true });
      await select("harbor-api");
    },

    async commands() {
      await page.click("nav a", "This computer");
      await page.click("button", "Turn on");
      await answerWindow(client, "Turn on computer access?", "Turn on");
      await shows(".computer-access [role=status]", "On:");
      for (const answer of ["Allow", "Deny"]) {
        // Unlike submit(), requestSubmit() fires the submit event, so the page's own handler runs.
        // The first pass sends "echo Allow; sleep 0.1".
        await page.read(`(() => {
          const form = document.querySelector("[aria-label='Ask as an agent']");
          form.elements.text.value = "echo ${answer}; sleep 0.1";
          form.requestSubmit();
        })()`);
        await answerWindow(client, "Run this command", answer);
        // A request counts as settled once it has an outcome, whether allowed or denied, so the
        // next one starts with none pending.
        await client.waitFor(() =>
          store.model.computers.every(({ requests }) => requests.every(({ outcome }) => outcome)),
        );
      }
      await page.click("button", "Turn off");
      await shows(".computer-access [role=status]", "Off");
      await select("harbor-api");
    },

    async passkeys() {
      await page.ask(({ desktopTerminalSettings }) =>
        desktopTerminalSettings.editor.update({ section: "appBrowser", values: { passkeyForwarding: true } }),
      );
      await page.click("button", "Browser");
      // Each row holds the button on the site, the answer in the client's window and the text that
      // must follow. The passkey from the first row is what the last one signs in with.
      const steps = [
        ["Make a", "Create passkey", "Your passkey is ready."],
        ["Sign in with", "Cancel", "No passkey was used."],
        ["Sign in with", "Use passkey", "Signed in as"],
      ] as const;
      for (const [wish, answer, end] of steps) {
        await page.click(".site button", wish);
        await answerWindow(client, "Remote browser passkey", answer);
        await shows(".site", end);
      }
      await page.click(".site button", "Sign out");
      await page.click("button", "Browser");
    },

    async sleeps() {
      // Two full cycles that end awake. The selector skips disabled buttons, so a click can't land
      // while the button is out of use.
      for (const button of ["Put to sleep", "Wake up", "Put to sleep", "Wake up"]) {
        await page.click(".details button:enabled", button);
      }
      for (const change of ["lock", "sleep", "wake", "unlock"] as const) await controls.changePower(change);
      await shows(".details", "Put to sleep");
    },

    async networks() {
      const peers = [backend, controlPlane];
      // Both refuse before the connections are dropped, so that an attempt to connect again fails
      // and the notice appears.
      for (const peer of peers) await peer.fail({ kind: "refuse" });
      machines.dropConnections();
      await shows(".notice", "The service can't be reached.");
      for (const peer of peers) await peer.recover();
      // Waits until the notice has gone, or the next habit would begin during the outage.
      await page.see(`!document.querySelector(".notice")`);
    },
  };
}

interface HabitsDeps {
  client: Client;
  /** A port on which both machines send everything back. */
  echoPort: number;
  /** Where the person's files lie. */
  folder: string;
  /**
   * Stays with the workbench; the settings window and the find bar get visits of their own.
   */
  page: PageVisit;
}
