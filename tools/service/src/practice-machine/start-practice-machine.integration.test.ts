import { execFileSync, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { createTestProject } from "@orvane/init-prep/testing/create-test-project";
import { expect, onTestFinished, test, vi } from "vitest";
import { NOBODY } from "./start-postgres.ts";
import { type MachineReport, PROJECT_FILE, startPracticeMachine } from "./start-practice-machine.ts";

test("a machine goes with a service that is killed", async ({ signal }) => {
  const script = `
    import { startPracticeMachine } from "${import.meta.resolve("./start-practice-machine.ts")}";
    const onReport = () => console.log(machine.homeDir);
    const machine = startPracticeMachine({ address: "127.0.0.2", alias: "shop", onReport });`;
  using service = spawn(process.execPath, ["--input-type=module", "--eval", script], {
    signal,
    killSignal: "SIGKILL",
    stdio: ["ignore", "pipe", "inherit"],
  });
  const [line] = await service.stdout.setEncoding("utf8").take(1).toArray();
  const homeDir = String(line).trim();
  expect(existsSync(homeDir)).toBe(true);
  service.kill("SIGKILL");
  await vi.waitFor(() => expect(existsSync(homeDir)).toBe(false));
});

test("a machine that rested starts also when its databases can't, and says why", async () => {
  const { root, write } = createTestProject();
  const project = {
    conversations: [],
    databases: [{ name: "shop" }],
    manifest: { repoHead: { branch: "main" } },
    plan: { services: { appEntrypoints: [], backgroundServices: [] } },
  };
  write({
    [`inst/${PROJECT_FILE}`]: JSON.stringify(project),
    "inst/home/shop/notes.txt": "",
    "inst/postgres/data/PG_VERSION": "1\n",
  });
  // As such machines do.
  if (process.getuid!() === 0) execFileSync("chown", ["-R", String(NOBODY), root]);
  const onReport = vi.fn<(report: MachineReport) => void>();
  const machine = startPracticeMachine({ address: "127.0.0.2", alias: "shop", onReport, place: join(root, "inst") });
  onTestFinished(machine.rest);
  const text = expect.stringMatching(/Its databases don't run. PostgreSQL can't start: .+/);
  const threads = [expect.objectContaining({ entries: [expect.objectContaining({ text })] })];
  await vi.waitFor(() => expect(onReport).toHaveBeenCalledWith(expect.objectContaining({ kind: "ready", threads })));
  await machine.rest();
  expect(existsSync(join(root, "inst/home/shop/notes.txt"))).toBe(true);
});
