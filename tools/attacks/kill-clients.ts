/*
 * Tests that an interrupted upload goes on where it stopped: the client is killed while it brings
 * a bundle of random content to a machine, and started again on the same home folder. The
 * top-level code signs in one client and brings project after project until the kills are used up.
 * Within a project, goOn clicks ahead to a chosen moment, kill ends the client, and check compares
 * what arrived with what was sent. `client` and `killsLeft` are shared: bringProject replaces the
 * client after a kill, and the last `finally` stops the current one.
 */
import { execFileSync } from "node:child_process";
import { randomBytes, randomInt, randomUUID } from "node:crypto";
import { globSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { signIn } from "../../apps/desktop/e2e/support/sign-in.ts";
import { type Client, startClient } from "../../apps/desktop/e2e/support/start-client.ts";
import { type PageVisit, visitPage } from "../../apps/desktop/e2e/support/visit-page.ts";
import { approveProject } from "./approve-project.ts";
import { prepareAttack } from "./prepare-attack.ts";

// Kills the client at random moments while it brings projects to their machines:
//     npx node tools/attacks/kill-clients.ts [how often]

const PART_BYTES = 256 * 1024;
const PART_COUNT = 20;

let killsLeft = Number(process.argv[2] ?? 50);
await using attack = await prepareAttack();
const { folder, home, service } = attack;
const { events, machines, storage, store } = service.control;
storage.partSizeBytes = PART_BYTES;
// Slows down the storage, so that kills also fall between two parts.
await storage.fail({ kind: "late", ms: 200 });
let client = await startClient({ home, service });
try {
  await signIn(client, visitPage(client, await client.presented()));
  while (killsLeft > 0) await bringProject(`harbor-${randomUUID().slice(0, 8)}`);
  console.log("Each machine got its whole bundle, and no finished part went up again.");
} finally {
  await client.stop();
}

async function bringProject(name: string): Promise<void> {
  const project = join(folder, name);
  // Random bytes hardly shrink, so the cargo takes 19.5 parts of 256 KiB. The free half of the
  // 20th part leaves room for what packing adds.
  const cargo = randomBytes((PART_COUNT - 0.5) * PART_BYTES);
  execFileSync("git", ["init", "--quiet", project]);
  writeFileSync(join(project, "cargo"), cargo);
  // The moments and the final check count stored parts from these events, so those of the previous
  // project have to go.
  events.clear();

  let page = visitPage(client, await client.presented());
  await approveProject(page, project, "Go on without them");
  for (const isMoment of chooseMoments()) {
    if (killsLeft === 0 || (await goOn(page, name, isMoment))) break;
    // Waits 0 to 199 ms, so that the kill falls at varying points after the moment.
    await sleep(randomInt(200));
    const place = await readPlace(page);
    await kill(client);
    killsLeft -= 1;
    console.log(`${killsLeft} left; ${name} was at "${place}", with ${listStoredParts().length} parts in storage`);
    client = await startClient({ home, service });
    page = visitPage(client, await client.presented());
    await page.click("nav a", "New project");
  }
  // This moment never comes, so goOn returns only when the machine exists, or throws at its
  // deadline.
  await goOn(page, name, () => false);
  await check(name, cargo);
}

/** When to kill the client, in the order in which these moments come. */
function chooseMoments(): ((text: string) => boolean)[] {
  // `randomInt` excludes its upper bound, so the first two counts are 1 to 19. Sorting matters,
  // since goOn waits for one moment after the other: 12, 5 and 20 give kills at 5, 12 and 20
  // stored parts. A count that has already been passed matches at once.
  const parts = [randomInt(1, PART_COUNT), randomInt(1, PART_COUNT), PART_COUNT].sort((a, b) => a - b);
  return [
    (text) => text.includes("The bundle is being made"),
    (text) => text.includes("The bundle is on its way"),
    ...parts.map((count) => () => listStoredParts().length >= count),
  ];
}

/** Clicks through the setup until the moment to kill the client. Returns true if the machine exists before that. */
async function goOn(page: PageVisit, name: string, isMoment: (text: string) => boolean): Promise<boolean> {
  const deadline = Date.now() + 180_000;
  // Never clicks "Approve": if the client asks for the approval again after a kill, this has to fail.
  const buttons = new RegExp(`^(${name}|Make the bundle|Go on with the bundle|Upload it)`);
  for (;;) {
    if (store.model.machines.some(({ alias }) => alias === name)) return true;
    const text = String(await page.read(`document.querySelector("main").innerText`));
    if (isMoment(text)) return false;
    if (Date.now() > deadline) throw new Error(`It doesn't go on: ${text}`);
    await page.read(`[...document.querySelectorAll("main button:enabled")]
      .find((button) => ${buttons}.test(button.textContent.trim()))?.click()`);
    await sleep(10);
  }
}

async function readPlace(page: PageVisit): Promise<unknown> {
  return page.read(`document.querySelector("project-setup h2")?.innerText`);
}

async function kill({ controls, exited, leftProcesses }: Client): Promise<void> {
  process.kill((await controls.state()).app.pid, "SIGKILL");
  // Processes count as left behind only after the client itself has ended.
  await exited;
  const left = await leftProcesses();
  if (left.length > 0) throw new Error(`The killed client has left ${left.join(", ")}`);
}

async function check(name: string, cargo: Buffer): Promise<void> {
  const parts = listStoredParts();
  // A part that went up twice adds a second event, which makes 21 and fails here even if the
  // bundle arrived whole.
  if (parts.length !== PART_COUNT) throw new Error(`${name} has ${PART_COUNT} parts, and sent ${parts}`);
  const machine = store.model.machines.find(({ alias }) => alias === name)!;
  const arrived = readFileSync(join(machines.homeOf(machine)!, name, "cargo"));
  if (!arrived.equals(cargo)) throw new Error(`${name} arrived damaged.`);
  const deadline = Date.now() + 10_000;
  for (;;) {
    // The client gets ten seconds after the machine's appearance to delete its local bundle files.
    const left = globSync(join(home, ".forgebay-dev/accounts/**/*bundle*"));
    if (left.length === 0) break;
    if (Date.now() > deadline) throw new Error(`${name} has left ${left.join(", ")}`);
    await sleep(50);
  }
  store.change((model) => {
    model.machines = model.machines.filter((each) => each !== machine);
  });
  rmSync(join(folder, name), { recursive: true });
}

/**
 * Lists one label per event, like `3f2a:7` for part 7 of an upload, and keeps repeats, which check
 * depends on.
 */
function listStoredParts(): string[] {
  return events.events.flatMap((event) =>
    event.kind === "stored-part" ? `${event.uploadId.slice(0, 4)}:${event.partNumber}` : [],
  );
}
