import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { signIn } from "../../apps/desktop/e2e/support/sign-in.ts";
import { startClient } from "../../apps/desktop/e2e/support/start-client.ts";
import { visitPage } from "../../apps/desktop/e2e/support/visit-page.ts";
import { shareTestCodex } from "../../apps/desktop/src/managed-codex/testing/install-test-codex.ts";
import { createForgebayAccountScope } from "../../shared/forgebayCore/src/account-scope.ts";
import type { Service } from "../service/src/service.ts";
import { openSshEcho } from "./open-ssh-echo.ts";
import type { Comparison } from "./print-comparison.ts";

/** None of them is in what the CLI writes by itself. */
const KEYS = [..."qjzvqjzvqjzvqjzvqjzv".repeat(5)];

/** Notes when a key went down in the page, and when the terminal's output brought it. */
const WATCH_ECHO = `{
  window.echo = { key: "", pressedAt: 0, ms: 0 };
  addEventListener("keydown", ({ key }) => { echo = { key, pressedAt: performance.now(), ms: 0 }; }, true);
  desktopCodexTerminal.subscribe(({ data = "" }) => {
    const shown = atob(data).replace(/\\x1b\\[[\\d;?]*[A-Za-z]/g, "");
    if (echo.key && !echo.ms && shown.includes(echo.key)) echo.ms = performance.now() - echo.pressedAt;
  });
}`;

/** From a key press to its echo: in the page, from an agent's terminal, and from an ssh to this computer. */
export async function measureTerminalEcho(service: Service): Promise<Comparison> {
  const home = mkdtempSync(join(tmpdir(), "bench-"));
  const accountScope = createForgebayAccountScope({ viewerUserId: "user_mira" });
  await shareTestCodex({ accountScope, homeDir: home, isPackaged: false });
  const client = await startClient({ home, service });
  const ssh = await openSshEcho(home);
  try {
    const page = visitPage(client, await client.presented());
    await signIn(client, page);
    await page.click("nav a", "Retry webhooks");
    await page.click("button", "Terminal");
    await page.see(`document.querySelector(".terminal-pane")?.innerText.includes("Ask Codex to do anything")`);
    await page.read(WATCH_ECHO);
    const result: Comparison = { ours: [], theirs: [] };
    for (const key of KEYS) {
      await page.press(key);
      result.ours.push(Number(await page.see(`echo.key === "${key}" && echo.ms`)));
      result.theirs.push(await ssh.type(key));
    }
    return result;
  } finally {
    ssh.close();
    await client.stop();
    rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  }
}
