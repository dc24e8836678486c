// Installs what is missing, then runs a script of this folder on the project's own Node: `node run.mjs start`.
// It is itself run by whatever Node the computer has, so it has no dependencies and no TypeScript.
import { spawn, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
const modules = join(root, "node_modules");
const stamp = join(modules, ".orvane-installed");

const [name, ...args] = process.argv.slice(2);
process.exitCode = installPackages();
if (process.exitCode === 0) runScript(join(root, "tools", `${name}.ts`));

/** Takes over its exit code. */
function runScript(script) {
  const child = spawn(join(modules, ".bin/node"), [script, ...args], { cwd: root, stdio: "inherit" });
  // A terminal gives Ctrl+C to the child as well; both wait until it has ended everything that it started.
  process.on("SIGINT", () => {});
  for (const signal of ["SIGTERM", "SIGHUP"]) process.on(signal, () => child.kill(signal));
  // Nobody passes on that npm itself was killed.
  const parent = process.ppid;
  if (process.env.npm_lifecycle_event) setInterval(() => process.ppid !== parent && child.kill(), 500).unref();
  child.on("error", (error) => {
    throw error;
  });
  child.on("exit", (code) => {
    process.exitCode = code ?? 1;
  });
}

/** Answers the exit code. */
function installPackages() {
  if (arePackagesInstalled()) return 0;
  const release = claimInstallation();
  try {
    if (arePackagesInstalled()) return 0;
    console.log("Installing npm packages …");
    // An older Node of the computer's own starts npm; the packages then bring the right one.
    const options = ["--no-audit", "--no-fund", "--loglevel=error"];
    const { status, error } = spawnSync("npm", ["ci", ...options], { cwd: root, stdio: "inherit" });
    if (error) throw error;
    if (status === 0) writeFileSync(stamp, hashLockFile());
    return status ?? 1;
  } finally {
    release();
  }
}

function arePackagesInstalled() {
  return existsSync(stamp) && readFileSync(stamp, "utf8") === hashLockFile();
}

function hashLockFile() {
  return sha256(readFileSync(join(root, "package-lock.json")));
}

function sha256(data) {
  return createHash("sha256").update(data).digest("hex");
}

/** Waits its turn: two installations at once delete each other's packages. */
function claimInstallation() {
  const claim = join(tmpdir(), `orvane-installation-${sha256(root).slice(0, 12)}`);
  for (;;) {
    try {
      writeFileSync(claim, String(process.pid), { flag: "wx" });
      return () => rmSync(claim, { force: true });
    } catch (error) {
      if (error.code !== "EEXIST") throw error;
    }
    if (!isOwnerAlive(claim)) rmSync(claim, { force: true });
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200);
  }
}

function isOwnerAlive(claim) {
  try {
    return process.kill(Number(readFileSync(claim, "utf8")), 0);
  } catch (error) {
    return error.code !== "ESRCH";
  }
}
