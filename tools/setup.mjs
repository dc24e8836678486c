// Runs on whatever Node the computer has, before anything is installed: no dependencies, no TypeScript.
import { spawn, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
const modules = join(root, "node_modules");
const stamp = join(modules, ".orvane-installed");

/** Installs what is missing, then runs a script of `tools/` on the project's own Node and takes over its exit code. */
export function runOnProjectNode(script, args) {
  installPackages();
  const node = join(modules, ".bin", process.platform === "win32" ? "node.cmd" : "node");
  const child = spawn(node, [join(root, "tools", script), ...args], { cwd: root, stdio: "inherit" });
  // A terminal gives Ctrl+C to the child as well; both wait until it has ended everything that it started.
  process.on("SIGINT", () => {});
  for (const signal of ["SIGTERM", "SIGHUP"]) process.on(signal, () => child.kill(signal));
  child.on("error", (error) => {
    throw error;
  });
  child.on("exit", (code) => {
    process.exitCode = code ?? 1;
  });
}

function installPackages() {
  if (arePackagesInstalled()) return;
  const release = claimInstallation();
  try {
    if (arePackagesInstalled()) return;
    console.log("Installing npm packages …");
    // An older Node of the computer's own starts npm; the packages then bring the right one.
    must("npm", ["ci", "--no-audit", "--no-fund", "--loglevel=error"]);
    writeFileSync(stamp, hashLockFile());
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

function must(command, args) {
  const { status, error } = spawnSync(command, args, {
    cwd: root,
    stdio: "inherit",
    shell: process.platform === "win32",
  });
  if (error) throw error;
  if (status !== 0) process.exit(status ?? 1);
}
