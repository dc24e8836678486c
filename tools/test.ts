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
/** Tests have limits of their own. This one ends what can't even notice them, such as an endless loop. */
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
// PostgreSQL refuses to run as root: its files lie in here, and it gets to them as somebody else.
chmodSync(folder, 0o711);
const running = new Set<ChildProcess>();
// A terminal gives Ctrl+C to the steps as well.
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

/** Tests only what has passed the other steps, which run side by side; else ends with the exit code of one that failed. */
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
