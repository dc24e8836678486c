import { spawnSync } from "node:child_process";
import { readFileSync, realpathSync, statSync } from "node:fs";
import { dirname, join } from "node:path";

const CAP_SYS_ADMIN = 21n;

/** Whether Chromium or Electron can have its sandbox here. Else it ends at once, unless it gets "--no-sandbox". */
export function hasSandbox(program: string): boolean {
  if (process.platform !== "linux") return true;
  if (process.getuid?.() === 0) return false;
  return getsNamespaces(program) || hasHelper(program);
}

/** The sandbox is built from namespaces. Containers forbid them by ways that no setting of the kernel tells. */
function getsNamespaces(program: string): boolean {
  // Where this program is missing, nothing speaks against them.
  if (spawnSync("unshare", ["--user", "true"]).status === 1) return false;
  // AppArmor may keep them from programs that it doesn't know. It knows browsers by the places where they are installed.
  const isUnknown = /^\/(?!opt\/|snap\/|usr\/)|\/node_modules\//.test(program);
  return !isUnknown || readKernelFile("sys/kernel/apparmor_restrict_unprivileged_userns") !== "1";
}

/** Older systems have a helper for the sandbox that runs as root, but with no more rights than its container has. */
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
