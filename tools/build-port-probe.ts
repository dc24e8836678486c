import { execFile } from "node:child_process";
import { mkdir, rename, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import {
  type PortProbePlace,
  resolveDesktopPortProbePath,
} from "../apps/desktop/src/main-runtime/ports/claims/resolve-desktop-port-probe-path.ts";

const source = fileURLToPath(new URL("../native/port-probe.c", import.meta.url));

const MAC_LOSS = "the client can't forward ports to localhost. To install it: xcode-select --install";
const LINUX_LOSS =
  "the client can't say on which address a port is taken. To install it on Debian: sudo apt-get install gcc libc6-dev";

/** Compiles the client's helper for this computer. Where that can't be done, it says so and the client goes without. */
export async function buildPortProbe(place: Pick<PortProbePlace, "appDir" | "isPackaged" | "resourcesPath">) {
  const program = resolveDesktopPortProbePath({ ...place, arch: process.arch, platform: process.platform });
  // A client that runs from this folder finds the old program or the new one.
  const compiled = `${program}.${process.pid}`;
  await mkdir(dirname(program), { recursive: true });
  try {
    await promisify(execFile)("cc", ["-O2", "-Wall", "-Wextra", "-pthread", "-o", compiled, source]);
    await rename(compiled, program);
  } catch (error) {
    await rm(compiled, { force: true });
    const { code, stderr } = error as { code?: unknown; stderr?: string };
    const reason = code === "ENOENT" ? "The C compiler cc is missing" : `cc failed (${stderr?.trim() || error})`;
    console.warn(`${reason}, so ${process.platform === "darwin" ? MAC_LOSS : LINUX_LOSS}`);
  }
}
