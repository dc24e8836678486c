import { spawnSync } from "node:child_process";
import { readFileSync, realpathSync, statSync } from "node:fs";
import { dirname, join } from "node:path";

const CAP_SYS_ADMIN = 21n;

/** Whether Chromium or Electron can have its sandbox here. If not, it starts only with "--no-sandbox". */
export function hasSandbox(program: string): boolean {
  if (process.platform !== "linux") return true;
  if (process.getuid?.() === 0) return false;
  return getsNamespaces(program) || hasHelper(program);
}

/** The sandbox needs namespaces. Containers can forbid them in ways that no kernel setting shows, so this tries one. */
function getsNamespaces(program: string): boolean {
  // Status 1 means that the system forbids namespaces. If `unshare` is missing, assume that it allows them.
  if (spawnSync("unshare", ["--user", "true"]).status === 1) return false;
  // AppArmor may deny them to programs that it doesn't know. It knows browsers by the place where they are installed.
  const isUnknown = /^\/(?!opt\/|snap\/|usr\/)|\/node_modules\//.test(program);
  return !isUnknown || readKernelFile("sys/kernel/apparmor_restrict_unprivileged_userns") !== "1";
}

/** Whether Chromium's setuid helper can set up the sandbox. It needs CAP_SYS_ADMIN, which containers can withhold. */
function hasHelper(program: string): boolean {
  const rights = /^CapBnd:\s*(\w+)/m.exec(readKernelFile("self/status"))?.[1] ?? "0";
  if (!((BigInt(`0x${rights}`) >> CAP_SYS_ADMIN) & 1n)) return false;
  try {
    const helper = statSync(join(dirname(realpathSync(program)), "chrome-sandbox"));
    return helper.uid === 0 && (helper.mode & 0o4000) !== 0;
  } catch {
    return false;
  }
}

function readKernelFile(name: string): string {
  try {
    return readFileSync(`/proc/${name}`, "utf8").trim();
  } catch {
    // Not every kernel knows every setting.
    return "";
  }
}
