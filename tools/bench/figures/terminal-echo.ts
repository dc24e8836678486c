/*
 * Compares the time until a pressed key shows up in an agent's terminal with the time that typing
 * into an SSH terminal takes. The client's side is clocked inside the page: each keydown starts
 * `echo` anew, and the first output with that key sets its `ms`. The SSH side is clocked from
 * here, around `type`. The client must be signed in and its terminal open before WATCH_ECHO can
 * subscribe to the output.
 */
import { signIn } from "../../../apps/desktop/e2e/support/sign-in.ts";
import { startClient } from "../../../apps/desktop/e2e/support/start-client.ts";
import { visitPage } from "../../../apps/desktop/e2e/support/visit-page.ts";
import { shareTestCodex } from "../../../apps/desktop/src/managed-codex/testing/install-test-codex.ts";
import { createForgebayAccountScope } from "../../../shared/forgebayCore/src/account-scope.ts";
import { compareInTurns, measureTime } from "../compare-in-turns.ts";
import type { Figure } from "../figure.ts";
import { startSshServer } from "../start-ssh-server.ts";

/** Letters that don't occur in the CLI's own output. */
const KEYS = "qjzv";
const KEY_PRESSES = 100;

/** Measures the time from a key press in the page until the terminal's output contains the key. */
const WATCH_ECHO = `{
  window.echo = { key: "", pressedAt: 0, ms: 0 };
  addEventListener("keydown", ({ key }) => { echo = { key, pressedAt: performance.now(), ms: 0 }; }, true);
  desktopCodexTerminal.subscribe(({ data = "" }) => {
    const shown = atob(data).replace(/\\x1b\\[[\\d;?]*[A-Za-z]/g, "");
    if (echo.key && !echo.ms && shown.includes(echo.key)) echo.ms = performance.now() - echo.pressedAt;
  });
}`;

export const terminalEcho: Figure = {
  name: "A key's echo in an agent's terminal",
  peer: "ssh to localhost",
  aim: { addedMs: 5 },
  async measure() {
    using ssh = await startSshServer();
    const type = await ssh.openTerminal();
    await using client = await startClient();
    const accountScope = createForgebayAccountScope({ viewerUserId: "user_mira" });
    await shareTestCodex({ accountScope, homeDir: client.home, isPackaged: false });
    const page = visitPage(client, await client.presented());
    await signIn(client, page);
    await page.click("nav a", "Retry webhooks");
    await page.click("button", "Terminal");
    await page.see(`document.querySelector(".terminal-pane")?.innerText.includes("Ask Codex to do anything")`);
    await page.read(WATCH_ECHO);
    let presses = 0;
    return await compareInTurns(
      KEY_PRESSES,
      async () => {
        // Keys take turns, so press 0 types "q", press 1 "j" and press 4 "q" again. Neighbouring
        // presses differ, so a late echo of the last key can't pass for this one.
        const key = KEYS[presses++ % KEYS.length]!;
        await page.press(key);
        // This stays false or 0 until the echo has come, and then becomes the milliseconds
        // measured in the page. Comparing the key keeps the previous press's time from being read.
        return Number(await page.see(`echo.key === "${key}" && echo.ms`));
      },
      () => measureTime(() => type("q")),
    );
  },
};
