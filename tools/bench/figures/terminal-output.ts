/*
 * Compares how fast an agent's terminal in the client and a lone xterm.js in the same page get
 * through 10 MB of text. The client's terminal is driven by typed commands, and a run ends when
 * the page's count of copies goes up. The lone one is written to directly and ends with the
 * callback of its last write. Both live in one page, which must be signed in and show the terminal
 * before anything is added to it.
 */
import { readFileSync } from "node:fs";
import { signIn } from "../../../apps/desktop/e2e/support/sign-in.ts";
import { startClient } from "../../../apps/desktop/e2e/support/start-client.ts";
import { visitPage } from "../../../apps/desktop/e2e/support/visit-page.ts";
import { shareSmallCodex } from "../../../apps/desktop/src/codex-terminal/testing/share-small-codex.ts";
import { createForgebayAccountScope } from "../../../shared/forgebayCore/src/account-scope.ts";
import { compareInTurns, measureTime } from "../compare-in-turns.ts";
import type { Figure } from "../figure.ts";

const MEGABYTES = 10;
const xterm = new URL("../../../node_modules/@xterm/xterm/lib/xterm.js", import.meta.url);

/** Opens a second terminal, which gets the same text directly from the page. */
const OPEN_ALONE = `{
  window.copies = 0;
  document.execCommand = () => { copies += 1; };
  const screen = document.querySelector(".xterm-screen");
  const place = document.createElement("div");
  place.style.cssText = "position: fixed; inset: 0 auto auto 0";
  document.body.append(place);
  const rows = document.querySelector(".xterm-rows").childElementCount;
  window.alone = new Terminal({ rows, cols: 100 });
  alone.open(place);
}`;
/**
 * A piece has 10 × 5,120 = 51,200 characters, so 10,485,760 bytes take 205 writes, the last one
 * passing the mark slightly. xterm.js queues writes and works through them later, in order. The
 * callback of the final write therefore runs only after all the pieces have been processed,
 * whereas the loop itself ends long before.
 */
const DRAW_ALONE = `new Promise((resolve) => {
  const piece = "0123456789".repeat(${1024 * 5});
  for (let left = ${MEGABYTES * 1024 ** 2}; left > 0; left -= piece.length) alone.write(piece);
  alone.write("", () => resolve(1));
})`;

export const terminalOutput: Figure = {
  name: "Output in an agent's terminal",
  peer: "xterm.js alone",
  rate: { amount: MEGABYTES, unit: "MB/s" },
  // Much slower than xterm.js alone, since the client's output comes through the main process, as base64.
  aim: { ratio: 0.1 },
  async measure() {
    await using client = await startClient();
    const accountScope = createForgebayAccountScope({ viewerUserId: "user_mira" });
    shareSmallCodex({ accountScope, homeDir: client.home, isPackaged: false });
    const page = visitPage(client, await client.presented());
    await signIn(client, page);
    await page.click("nav a", "Retry webhooks");
    await page.click("button", "Terminal");
    await page.see(`document.querySelector(".terminal-pane")?.innerText.includes("Begun.")`);
    // Has to come before OPEN_ALONE, which constructs a `Terminal` from this script.
    await page.read(readFileSync(xterm, "utf8"));
    await page.read(OPEN_ALONE);
    // Keeps step with `copies` in the page, which is never set back: the first run waits for 1,
    // the second for 2.
    let runs = 0;
    const say = async (line: string) => {
      await page.type(line);
      await page.press("Enter");
    };
    return await compareInTurns(
      3,
      () =>
        measureTime(async () => {
          await say(`pour ${MEGABYTES * 1024 ** 2}`);
          // The page copies "end" once it has drawn all output before it.
          await say("copy end");
          // Must go up once for each "copy end", or the exact comparison below would wait for a
          // count that doesn't come.
          runs += 1;
          await page.see(`copies === ${runs}`);
        }),
      () => measureTime(() => page.read(DRAW_ALONE)),
    );
  },
};
