/*
 * Takes one machine through its whole life in a real folder: it starts from files left by an
 * earlier run, fails, is woken and is deleted. The test acts only through the store and by killing
 * a process, and reads the outcome from the setup thread, the machine's power and the disk. Each
 * step waits for the one before, as the work goes on in the background.
 */
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { createTestProject } from "@orvane/init-prep/testing/create-test-project";
import { findMarkedProcesses } from "@orvane/shell/driver/marked-processes";
import { expect, onTestFinished, test, vi } from "vitest";
import type { InitJob } from "../model/model.ts";
import { createSampleModel } from "../model/sample-model.ts";
import { createStore } from "../model/store.ts";
import { createPracticeMachines } from "./create-practice-machines.ts";
import { markPrograms } from "./kill-programs.ts";
import { NOBODY } from "./start-postgres.ts";
import { PROJECT_FILE } from "./start-practice-machine.ts";

test("a machine that can't run its databases or programs, or that ends, keeps its files until it is deleted", async () => {
  const { root, write } = createTestProject();
  const folder = join(root, "inst");
  write({
    [`inst/${PROJECT_FILE}`]: JSON.stringify({
      conversations: [],
      databases: [{ name: "shop" }],
      manifest: { repoHead: { branch: "main" } },
      plan: { services: { appEntrypoints: [{ command: "npm start" }], backgroundServices: [] } },
    }),
    // The project's folder has been renamed since, and the databases need another PostgreSQL than this computer has.
    "inst/home/renamed/notes.txt": "",
    "inst/postgres/data/PG_VERSION": "1\n",
  });
  // PostgreSQL refuses to run as root, so under root the files go to the user `NOBODY`.
  if (process.getuid!() === 0) execFileSync("chown", ["-R", String(NOBODY), root]);
  const sample = createSampleModel();
  const machine = { ...sample.machines[0]!, folder };
  const { instanceId } = machine;
  // A complete job with a manifest needs a machine. As the folder has its project file, it starts
  // from there, and the storage may return null for the bundle.
  const job = { jobId: "job", alias: "shop", phase: "complete", uploadManifest: {}, providerState: { instanceId } };
  const setup = { ...sample.threads[0]!, entries: [], isSetup: true as const };
  const store = createStore({
    ...sample,
    initJobs: [job as unknown as InitJob],
    machines: [machine],
    threads: [setup],
  });
  const running = createPracticeMachines({
    addressOf: () => "127.0.0.2",
    findFolder: () => folder,
    storage: { read: () => null } as never,
    store,
  });
  onTestFinished(running.close);

  const tells = (text: string) => vi.waitFor(() => expect(JSON.stringify(setup.entries)).toContain(text));
  await tells("It can't start in ");
  await tells("Its databases don't run. PostgreSQL can't start: ");
  const [program] = findMarkedProcesses(markPrograms(join(folder, "home")));
  process.kill(program!.pid, "SIGKILL");
  await tells("The machine has ended.");
  expect(machine.power).toBe("sleeping");
  // The failed machine rests until its power is no longer "sleeping". The watcher then forgets the
  // old run and starts a new one in the same folder.
  store.change(() => Object.assign(machine, { power: "running" }));
  await tells("It can't start in ");
  expect(existsSync(join(folder, "home/renamed/notes.txt"))).toBe(true);
  // With its machine gone from the model, the complete job counts as lost and is destroyed, which
  // also removes the folder.
  store.change((model) => void model.machines.pop());
  await vi.waitFor(() => expect(existsSync(folder)).toBe(false));
});
