/*
 * Finds leaks by repeating the same habits in one client and measuring after each round. After the
 * setup of service, client and page, a round runs the chosen habits in order, makes the service
 * forget their traces, waits, and takes stock. In the end, findGrowth judges the whole series of
 * stocks. Growth is printed together with the new files, and makes the program fail.
 */
import { createServer } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import { createForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import { signIn } from "../../apps/desktop/e2e/support/sign-in.ts";
import { startClient } from "../../apps/desktop/e2e/support/start-client.ts";
import { visitPage } from "../../apps/desktop/e2e/support/visit-page.ts";
import { installTestCodex, shareTestCodex } from "../../apps/desktop/src/managed-codex/testing/install-test-codex.ts";
import { createHabits } from "./hour/create-habits.ts";
import { findGrowth } from "./hour/find-growth.ts";
import { listFiles, type Stock, takeStock } from "./hour/take-stock.ts";
import { prepareAttack } from "./prepare-attack.ts";

// Uses the client as a person does in an hour, as fast as it can, and looks for leaks:
//     npx node tools/attacks/live-an-hour.ts [rounds, at least 6] [habit,habit]

const [roundCount = "20", chosen] = process.argv.slice(2);
await using attack = await prepareAttack({ installCodex: installTestCodex });
const { folder, home, service } = attack;
await shareTestCodex({
  accountScope: createForgebayAccountScope({ viewerUserId: "user_mira" }),
  homeDir: home,
  isPackaged: false,
});
/**
 * Taken before the first round: forgetRound keeps these threads and drops those that the habits
 * add.
 */
const threadIds = service.control.store.model.threads.map(({ id }) => id);
const echoPort = await findFreePort();
service.control.store.change((model) => {
  model.codexStepMs = 0;
  const details = { internal: false, appProtocol: null, pid: 1, processName: "echo", processCmdline: null };
  for (const machine of model.machines) machine.ports = [{ port: echoPort, ...details }];
});
await using client = await startClient({ home, service, env: { ORVANE_BROWSER: "true" } });
const page = visitPage(client, await client.presented());
await signIn(client, page);
await page.click("nav a", "harbor-api");
const habits = Object.entries(createHabits({ client, echoPort, folder, page })).filter(
  ([name]) => !chosen || chosen.split(",").includes(name),
);
const stocks: Stock[] = [];
let firstFiles: string[] = [];
for (let round = 1; round <= Number(roundCount); round++) {
  for (const [, live] of habits) await live(round);
  forgetRound();
  // Programs and connections of the last habit need a moment to end.
  await sleep(3_000);
  stocks.push(await takeStock(client));
  // Compares with the end of the first round instead of its start, so that files which a habit
  // creates at its first use don't count as new.
  if (round === 1) firstFiles = listFiles(home);
  console.log(`Round ${round} of ${roundCount}`);
}
const growth = findGrowth(stocks);
if (growth.length === 0) {
  console.log("The client has given everything back.");
} else {
  console.table(growth);
  console.log(
    "New files:",
    listFiles(home).filter((path) => !firstFiles.includes(path)),
  );
  // Unlike `process.exit`, this lets the client and the attack still be disposed.
  process.exitCode = 1;
}

/** Makes the service forget what was done in this round. Otherwise, the workbench, which shows it, would grow. */
function forgetRound(): void {
  service.control.store.change((model) => {
    model.threads = model.threads.filter(({ id }) => threadIds.includes(id));
    model.uploads = [];
    // Jobs in any other phase stay in the model; uploads and requests are emptied completely.
    model.initJobs = model.initJobs.filter(({ phase }) => phase !== "destroyed");
    for (const computer of model.computers) computer.requests = [];
  });
}

async function findFreePort(): Promise<number> {
  // Port 0 lets the system choose. The server is closed again before the number is returned, so
  // that something else can listen there.
  const server = createServer().listen(0, "127.0.0.1");
  await new Promise((resolve) => server.once("listening", resolve));
  const { port } = server.address() as { port: number };
  await new Promise((resolve) => server.close(resolve));
  return port;
}
