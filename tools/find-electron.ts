import { readFileSync, statSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";

export interface Electron {
  program: string;
  switches: string[];
}

/** Electron's program where there is a screen for its windows; it is fetched at its first use. */
export function findElectron(): Electron | null {
  const { CI, DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (CI || (process.platform === "linux" && !DISPLAY && !WAYLAND_DISPLAY)) return null;
  try {
    const program: string = createRequire(import.meta.url)("electron");
    return { program, switches: process.platform === "linux" ? findLinuxSwitches(program) : [] };
  } catch (error) {
    console.warn(`Electron is not available: ${error instanceof Error ? error.message : error}`);
    return null;
  }
}

function findLinuxSwitches(program: string): string[] {
  return [
    // It ends at once where it can't have its sandbox and nobody has said that it shall do without.
    ...(hasSandbox(program) ? [] : ["--no-sandbox"]),
    // Wayland gives windows neither a place nor the focus; its desktops serve X11 as well.
    ...(process.env.DISPLAY ? ["--ozone-platform=x11"] : []),
  ];
}

/** Settings of the kernel that keep unknown programs from namespaces of their own. */
const NAMESPACE_LOCKS = [
  ["kernel/apparmor_restrict_unprivileged_userns", "1"],
  ["kernel/unprivileged_userns_clone", "0"],
  ["user/max_user_namespaces", "0"],
] as const;

/** The sandbox is built from such namespaces, else by a helper that runs as root whoever starts it. */
function hasSandbox(program: string): boolean {
  if (process.getuid?.() === 0) return false;
  const helper = statSync(join(dirname(program), "chrome-sandbox"), { throwIfNoEntry: false });
  const runsAsRoot = helper?.uid === 0 && (helper.mode & 0o4000) !== 0;
  return runsAsRoot || !NAMESPACE_LOCKS.some(([name, value]) => readKernelSetting(name) === value);
}

function readKernelSetting(name: string): string | null {
  try {
    return readFileSync(`/proc/sys/${name}`, "utf8").trim();
  } catch {
    // Not every kernel knows every setting.
    return null;
  }
}
