import { execFile } from "node:child_process";
import { mkdir, rename, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { resolveDesktopPtyBridgePath } from "../apps/desktop/src/main-runtime/codex-terminal/resolve-desktop-pty-bridge-path.ts";
import type { PortProbePlace } from "../apps/desktop/src/main-runtime/ports/claims/resolve-desktop-port-probe-path.ts";

const source = fileURLToPath(new URL("../native/pty-bridge.c", import.meta.url));

/** Compiles the helper that runs agents' terminals. Without it the client offers none, and says so. */
export async function buildPtyBridge(place: Pick<PortProbePlace, "appDir" | "isPackaged" | "resourcesPath">) {
  const program = resolveDesktopPtyBridgePath({ ...place, arch: process.arch, platform: process.platform });
  // A client that runs from this folder finds the old program or the new one.
  const compiled = `${program}.${process.pid}`;
  await mkdir(dirname(program), { recursive: true });
  try {
    // Older systems have terminals in a library of their own.
    await promisify(execFile)("cc", ["-O2", "-Wall", "-Wextra", "-o", compiled, source, "-lutil"]);
    await rename(compiled, program);
  } catch (error) {
    await rm(compiled, { force: true });
    console.warn(`The client has no terminals for agents: ${(error as { stderr?: string }).stderr?.trim() || error}`);
  }
}
