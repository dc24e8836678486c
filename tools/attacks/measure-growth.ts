import { fork } from "node:child_process";
import { once } from "node:events";
import { globSync } from "node:fs";
import { loadavg } from "node:os";
import { join } from "node:path";
import { signIn } from "../../apps/desktop/e2e/support/sign-in.ts";
import { type Client, startClient } from "../../apps/desktop/e2e/support/start-client.ts";
import { visitPage } from "../../apps/desktop/e2e/support/visit-page.ts";
import { installTestCodex } from "../../apps/desktop/src/managed-codex/testing/install-test-codex.ts";
import { measureTime } from "../bench/compare-in-turns.ts";
import { createWorks } from "./growth/create-works.ts";
import type { Costs } from "./growth/watch-client.ts";
import { prepareAttack } from "./prepare-attack.ts";

// Gives the client ever more of the same work, and shows what that costs it:
//     npx node tools/attacks/measure-growth.ts [files,repositories]
// The figures are only valid if the computer has nothing else to do.

const chosen = process.argv[2]?.split(",");
for (const [name, { amounts, prepare }] of Object.entries(createWorks())) {
  if (chosen && !chosen.includes(name)) continue;
  for (const amount of amounts) {
    // Each amount gets a new client: earlier work would change its figures.
    await using attack = await prepareAttack({ installCodex: installTestCodex });
    const { folder, home, service } = attack;
    await using client = await startClient({ home, service });
    const page = visitPage(client, await client.presented());
    await signIn(client, page);
    const work = await prepare({ client, folder, page }, amount);
    const load = loadavg()[0]!;
    const stopWatching = await watch(client);
    const ms = await measureTime(work);
    const { longestMs, megabytes } = await stopWatching();
    const figures = [`${(ms / 1000).toFixed(1)} s`, `${megabytes} MB`, `${longestMs} ms without an answer`];
    console.log(
      `${name}: ${amount.toLocaleString("en")}`.padEnd(32),
      ...figures.map((figure) => figure.padStart(12)),
      `(load ${load.toFixed(1)})`,
    );
  }
}

/** Measures from another process, since this one is busy with the service and the work. */
async function watch({ controls, home }: Client): Promise<() => Promise<Costs>> {
  const { app } = await controls.state();
  const [socket] = globSync(join(home, "control-*"));
  const watcher = fork(join(import.meta.dirname, "growth/watch-client.ts"), [socket!, String(app.pid)]);
  await once(watcher, "message");
  return async () => {
    watcher.send("stop");
    const [costs] = await once(watcher, "message");
    return costs;
  };
}
