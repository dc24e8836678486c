/*
 * Runs a service in a process of its own, kills it, and waits until the machine's home folder is
 * gone.
 */
import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { expect, test, vi } from "vitest";

test("a machine ends when its service is killed", async ({ signal }) => {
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
  // SIGKILL leaves the service no time to call `end`, so the machine's own process has to notice
  // and remove the folder.
  service.kill("SIGKILL");
  await vi.waitFor(() => expect(existsSync(homeDir)).toBe(false));
});
