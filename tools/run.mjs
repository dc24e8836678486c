// Installs what is missing, then runs a script of this folder on the project's own Node: `node run.mjs start`.
// It is itself run by whatever Node the computer has, so it has no dependencies and no TypeScript.
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { uptime } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
const modules = join(root, "node_modules");
const stamp = join(modules, ".orvane-installed");
const node = join(modules, ".bin/node");

/** Tells the child process to end; there is one at a time. */
let endChild = () => process.exit(1);
let isEnding = false;
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, end);
// Nobody passes on that npm itself was killed. A child that is told twice breaks off what it does to end well.
const parent = process.ppid;
if (process.env.npm_lifecycle_event) {
  setInterval(() => process.ppid === parent || isEnding || end("SIGTERM"), 500).unref();
}

const [name, ...args] = process.argv.slice(2);
keepMemory();
process.exitCode = (await installPackages()) || (await runScript(join(root, "tools", `${name}.ts`)));

function end(signal) {
  isEnding ||= signal !== "SIGINT";
  endChild(signal);
}

/** What the service remembers, such as the person's machines, once lay among the packages, which npm deletes. */
function keepMemory() {
  for (const part of ["service.json", "service.json.objects"]) {
    const [former, place] = [join(modules, ".cache", part), join(root, `.orvane-${part}`)];
    if (existsSync(former) && !existsSync(place)) renameSync(former, place);
  }
}

/** Resolves to its exit code. */
function runScript(script) {
  // The service's passkeys ask what this Node can do, which it would warn of.
  const options = ["--disable-warning=ExperimentalWarning"];
  const child = spawn(node, [...options, script, ...args], { cwd: root, stdio: "inherit" });
  // A terminal gives Ctrl+C to the child as well; both wait until it has ended everything that it started.
  endChild = (signal) => signal === "SIGINT" || child.kill(signal);
  return exitCodeOf(child);
}

/** Resolves to an exit code. */
async function installPackages() {
  if (arePackagesInstalled()) return 0;
  const claim = await claimInstallation();
  try {
    if (arePackagesInstalled()) return 0;
    console.log("Installing npm packages …");
    // An older Node of the computer's own starts npm; the packages then bring the right one.
    let exitCode = await runNpm(claim, "ci");
    if (exitCode === 0 && !existsSync(node)) {
      // It comes by a script, which careful people forbid.
      exitCode = await runNpm(claim, "rebuild", "node", "--ignore-scripts=false");
    }
    if (exitCode === 0) writeFileSync(stamp, hashLockFile());
    return exitCode;
  } finally {
    rmSync(claim, { force: true });
  }
}

/** Resolves to its exit code. */
function runNpm(claim, ...command) {
  // Whatever the person's own settings leave out.
  const whole = ["--include=dev", "--include=optional", "--bin-links=true"];
  const quiet = ["--no-audit", "--no-fund", "--no-update-notifier", "--loglevel=error"];
  // By default it is silent for more than a minute before it says that it reaches no registry.
  const patience = ["--fetch-retry-mintimeout=2000", "--fetch-retry-maxtimeout=8000"];
  // A group of its own: npm leaves the packages' own installers running when it is told to end.
  const npm = spawn("npm", [...command, ...whole, ...quiet, ...patience], {
    cwd: root,
    stdio: "inherit",
    detached: true,
  });
  endChild = (signal) => isAlive(-npm.pid) && process.kill(-npm.pid, signal);
  // Whoever comes next waits for it, also when this process is killed.
  writeFileSync(claim, `${process.pid} ${npm.pid}`);
  return exitCodeOf(npm);
}

function exitCodeOf(child) {
  return new Promise((resolve, reject) => {
    child.on("error", reject).on("exit", (code) => resolve(code ?? 1));
  });
}

function arePackagesInstalled() {
  return existsSync(node) && existsSync(stamp) && readFileSync(stamp, "utf8") === hashLockFile();
}

function hashLockFile() {
  return createHash("sha256")
    .update(readFileSync(join(root, "package-lock.json")))
    .digest("hex");
}

/** Waits its turn: two installations at once delete each other's packages. Resolves to the file that holds the place. */
async function claimInstallation() {
  // Not among the packages, which npm deletes first.
  const claim = join(root, ".orvane-installation");
  for (let isTold = false; ; ) {
    try {
      writeFileSync(claim, String(process.pid), { flag: "wx" });
      return claim;
    } catch (error) {
      if (error.code !== "EEXIST") throw error;
    }
    if (!isOwnerAlive(claim)) rmSync(claim, { force: true });
    else if (!isTold) {
      isTold = true;
      console.log("Waiting for another start, which installs the npm packages …");
    }
    await sleep(200);
  }
}

function isOwnerAlive(claim) {
  try {
    // Since the computer or its container has started anew, other programs have these numbers, or this one.
    if (statSync(claim).mtimeMs < Date.now() - uptime() * 1000) return false;
    const pids = readFileSync(claim, "utf8").split(" ").map(Number);
    return !pids.includes(process.pid) && pids.some(isAlive);
  } catch {
    // It has just been given back.
    return true;
  }
}

function isAlive(pid) {
  try {
    process.kill(pid, 0);
    // One that has ended stays listed until its parent asks how. In many containers nobody does.
    return !readFileSync(`/proc/${pid}/stat`, "latin1").includes(") Z ");
  } catch (error) {
    // Only Linux has such files.
    return error.code !== "ESRCH";
  }
}
