import { type ChildProcess, spawn } from "node:child_process";
import { chmodSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { buildDesktop, buildPackagedDesktop } from "./build.ts";
import { installPrograms } from "./install-programs.ts";
import { endMarkedProcesses } from "./shell/src/driver/marked-processes.ts";

const root = fileURLToPath(new URL("..", import.meta.url));
const filters = process.argv.slice(2);
/** Tests have their own time limits. This one ends a step that can't enforce them, as in an endless loop. */
const STEP_LIMIT_MS = 60 * 60_000;

if (process.platform !== "linux") {
  console.error("npm test needs Linux. Here, single files without the client run: npx vitest run FILE");
  process.exit(1);
}
installPrograms([
  "chromium",
  "curl",
  "gcc libc6-dev",
  "git-lfs",
  "gnupg",
  "openssh-client",
  "openssh-server",
  "openssl",
  "postgresql",
]);
const folder = mkdtempSync(join(tmpdir(), "test-"));
// PostgreSQL refuses to run as root, so it runs as another user, who must get to its files in this folder.
chmodSync(folder, 0o711);
const running = new Set<ChildProcess>();
// On Ctrl+C, the terminal signals the steps, too. This process waits until they have ended.
process.on("SIGINT", () => {});
for (const signal of ["SIGTERM", "SIGHUP"] as const) {
  process.on(signal, () => {
    for (const child of running) child.kill(signal);
  });
}
try {
  process.exitCode = await runSteps();
} finally {
  // Tests that are interrupted can't clear up after themselves.
  await endMarkedProcesses(folder, 1_000);
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}

/** Runs the tests only if all other steps, side by side, have passed. Otherwise returns a failed step's exit code. */
async function runSteps(): Promise<number> {
  const checks =
    filters.length === 0
      ? [
          step("Types", "tsc", ["-p", "."]),
          step("Format and lint", "biome", ["check", "."]),
          step("Order of imports", "node", ["tools/check-imports.ts"]),
        ]
      : [];
  const builds = Promise.all([buildDesktop(), buildPackagedDesktop()]);
  const [, ...exitCodes] = await Promise.all([builds, ...checks]);
  return exitCodes.find((exitCode) => exitCode !== 0) ?? step("Tests", "vitest", ["run", ...filters]);
}

function step(title: string, command: string, args: string[]): Promise<number> {
  console.log(`\n${title}`);
  const child = spawn(join(root, "node_modules", ".bin", command), args, {
    cwd: root,
    env: { ...process.env, TMPDIR: folder },
    stdio: "inherit",
    timeout: STEP_LIMIT_MS,
    killSignal: "SIGKILL",
  });
  running.add(child);
  return new Promise((resolve, reject) => {
    child.once("error", reject).once("exit", (code, signal) => {
      running.delete(child);
      if (signal) console.error(`${title}: ended by ${signal}`);
      resolve(code ?? 1);
    });
  });
}
