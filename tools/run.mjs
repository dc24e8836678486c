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
// If npm itself is killed, no signal arrives here, but the parent changes. Sends no second signal, which would make
// the child break off its orderly exit.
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

/** Older versions of the service kept their state in node_modules. Moves it out, since npm deletes that folder. */
function keepMemory() {
  for (const part of ["service.json", "service.json.objects"]) {
    const [former, place] = [join(modules, ".cache", part), join(root, `.orvane-${part}`)];
    if (existsSync(former) && !existsSync(place)) renameSync(former, place);
  }
}

/** Resolves to the script's exit code. */
function runScript(script) {
  // The service's passkey library asks which algorithms this Node supports, and Node warns that this is experimental.
  const options = ["--disable-warning=ExperimentalWarning"];
  const child = spawn(node, [...options, script, ...args], { cwd: root, stdio: "inherit" });
  // On Ctrl+C, the terminal signals the child, too. This process waits until the child has ended all that it started.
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
    // npm may run on an older Node, the computer's own. The packages that it installs include the right one.
    let exitCode = await runNpm(claim, "ci");
    if (exitCode === 0 && !existsSync(node)) {
      // An install script puts Node there, and careful people forbid such scripts.
      exitCode = await runNpm(claim, "rebuild", "node", "--ignore-scripts=false");
    }
    if (exitCode === 0) writeFileSync(stamp, hashLockFile());
    return exitCode;
  } finally {
    rmSync(claim, { force: true });
  }
}

/** Resolves to npm's exit code. */
function runNpm(claim, ...command) {
  // Overrides npm settings that would leave out packages or their commands.
  const whole = ["--include=dev", "--include=optional", "--bin-links=true"];
  const quiet = ["--no-audit", "--no-fund", "--no-update-notifier", "--loglevel=error"];
  // By default, npm retries silently for more than a minute before it reports that it can't reach the registry.
  const patience = ["--fetch-retry-mintimeout=2000", "--fetch-retry-maxtimeout=8000"];
  // A process group of its own: npm leaves the packages' install scripts running when it is told to end.
  const npm = spawn("npm", [...command, ...whole, ...quiet, ...patience], {
    cwd: root,
    stdio: "inherit",
    detached: true,
  });
  endChild = (signal) => isAlive(-npm.pid) && process.kill(-npm.pid, signal);
  // The next start waits for this npm, even if this process is killed.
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

/** Waits for other installations: two at once delete each other's packages. Resolves to the claim file's path. */
async function claimInstallation() {
  // Not in node_modules, which npm deletes first.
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
    // After a restart of the computer or its container, these process ids may belong to other programs, or to this one.
    if (statSync(claim).mtimeMs < Date.now() - uptime() * 1000) return false;
    const pids = readFileSync(claim, "utf8").split(" ").map(Number);
    return !pids.includes(process.pid) && pids.some(isAlive);
  } catch {
    // The claim file has just been deleted.
    return true;
  }
}

function isAlive(pid) {
  try {
    process.kill(pid, 0);
    // Zombies don't count: in many containers, nobody reaps ended processes.
    return !readFileSync(`/proc/${pid}/stat`, "latin1").includes(") Z ");
  } catch (error) {
    // After any other error, the process counts as alive: macOS has no /proc to read.
    return error.code !== "ESRCH";
  }
}
