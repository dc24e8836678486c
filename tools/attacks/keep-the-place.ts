import { setTimeout as sleep } from "node:timers/promises";
import { startClient } from "../../apps/desktop/e2e/support/start-client.ts";
import { visitPage } from "../../apps/desktop/e2e/support/visit-page.ts";
import { chooseAccount } from "./choose-account.ts";
import { prepareAttack } from "./prepare-attack.ts";

// Reloads, crashes, outages, sleep, restarts, sign-ins and sign-outs in a random order. After each, the window must
// show who is signed in, and the thread in which that person was:
//     npx node tools/attacks/keep-the-place.ts [how often]

type Person = keyof typeof THREADS;
const THREADS = {
  "Mira Okafor": ["th_retry", "th_zoom", "th_fonts", "th_glossary"],
  "Tomás Reyes": ["th_one", "th_two"],
};
const PEOPLE = Object.keys(THREADS) as Person[];

await using attack = await prepareAttack();
const { home, service } = attack;
const { controlPlane, store, web } = service.control;
store.change(({ machines, threads }) => {
  const [machine, thread] = [machines[0]!, threads[0]!];
  // A machine of the same name as Mira's.
  machines.push({ ...structuredClone(machine), instanceId: "inst-tomas", ownerId: "user_tomas" });
  for (const id of THREADS["Tomás Reyes"]) threads.push({ ...structuredClone(thread), id, instanceId: "inst-tomas" });
});
const start = () => startClient({ home, service, env: { ORVANE_BROWSER: "true" } });
let client = await start();
let page = visitPage(client, await client.presented());
let person: Person | null = null;
const signedIn = new Set<Person>();
const places = new Map<Person, string>();

const pick = <T>(list: readonly T[]): T => list[Math.floor(Math.random() * list.length)]!;
const reload = () => client.controls.chooseMenuItem("View", pick(["Reload", "Force Reload"]));
const crash = () => client.controls.crashPage(page.page);

/** Several of these may happen in a row, without a check between them. */
const hiccups = {
  reload,
  crash,
  async sleep() {
    await client.controls.changePower("sleep");
    await client.controls.changePower("wake");
  },
  async outage() {
    await web.fail(pick([{ kind: "refuse" }, { kind: "hang" }, { kind: "drop" }, { kind: "cut" }]));
    await reload();
    await sleep(Math.random() * 9_000);
    await web.recover();
  },
  async outageOfSignIns() {
    await controlPlane.fail({ kind: "refuse" });
    await reload();
    await sleep(Math.random() * 4_000);
    await controlPlane.recover();
  },
};

const steps = {
  async openThread() {
    if (!person) return;
    const thread = pick(THREADS[person]);
    await page.click(`nav a[data-key="${thread}"]`);
    places.set(person, thread);
  },
  async startAgain() {
    await client.controls.chooseMenuItem("File", "Quit");
    await client.exited;
    client = await start();
    page = visitPage(client, await client.presented());
  },
  async signOut() {
    if (!person) return;
    await client.controls.chooseMenuItem("File", "Sign Out");
    signedIn.delete(person);
    person = null;
  },
  async signIn() {
    const next = pick(PEOPLE.filter((name) => name !== person));
    if (signedIn.has(next)) {
      await page.click("nav button", "Switch");
    } else {
      // Not by the mouse: when the list of accounts arrives, it can push the button away.
      await page.read(`document.querySelector("nav .visitor button, nav a[href='/signin']").click()`);
      const { openedUrls } = await client.controls.state();
      await page.click("main button", "Continue");
      const address = await client.waitFor((state) => state.openedUrls[openedUrls.length]);
      await pick([reload, crash, async () => {}])();
      await chooseAccount(address, next);
    }
    signedIn.add(next);
    person = next;
  },
};

const count = Number(process.argv[2] ?? 50);
// The first step may be a click, which needs a loaded page.
await expectPlace();
for (let round = 1; round <= count; round++) {
  const happens =
    Math.random() < 0.5 ? [pick(Object.entries(steps))] : [1, 2, 3].map(() => pick(Object.entries(hiccups)));
  console.log(`${round} of ${count}: ${happens.map(([name]) => name).join(", ")}`);
  for (const [, happen] of happens) await happen();
  await expectPlace();
}
await client.stop();

async function expectPlace(): Promise<void> {
  const thread = person && places.get(person);
  const name = person ?? "You are looking at a sample workspace.";
  await page.see(`document.querySelector("nav .side-foot")?.innerText.includes(${JSON.stringify(name)})`);
  if (thread) await page.see(`document.querySelector('nav a[aria-current="page"]')?.dataset.key === "${thread}"`);
  await client.waitFor(({ windows }) => windows[0]?.views.every(({ visible }) => !visible));
}
