/*
 * Starts the client as a child process, either under Electron or with this same Node.js running
 * `../run.ts`, and returns it with its two output streams piped. The app folder and the client's
 * arguments follow the program's own arguments in both cases; the socket, the owner's pid and the
 * optional settings travel in the environment.
 */
import { type ChildProcessByStdio, spawn } from "node:child_process";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { fileURLToPath } from "node:url";
import type { DesktopOptions } from "./desktop-options.ts";
import { findElectronCommand, inElectron } from "./in-electron.ts";

const RUN = fileURLToPath(new URL("../run.ts", import.meta.url));

/** Starts the client away from the computer's real home, data and temporary files. */
export async function spawnShell(
  options: DesktopOptions,
  home: string,
  socket: string,
): Promise<ChildProcessByStdio<null, Readable, Readable>> {
  const { appDir, packaged, args = [], env, isAttended, surroundings } = options;
  const temp = join(home, "tmp");
  // With `recursive`, this also creates a missing `home` and doesn't fail if the folder exists.
  mkdirSync(temp, { recursive: true });
  const [program = "", ...shellArgs] = inElectron
    ? await findElectronCommand(options)
    : [process.execPath, RUN, ...(packaged ? ["--packaged"] : [])];
  // Later entries win: `env` from the options can replace any variable above it, and an undefined
  // value removes an inherited one.
  return spawn(program, [...shellArgs, appDir, ...args], {
    env: {
      ...process.env,
      ...NO_USER_FOLDERS,
      HOME: home,
      TMPDIR: temp,
      ...(isAttended && { ORVANE_SHELL_ATTENDED: "1" }),
      ORVANE_SHELL_DEBUGGERS: "1",
      ORVANE_SHELL_OWNER: String(process.pid),
      ORVANE_SHELL_SOCKET: socket,
      ...(surroundings && { ORVANE_SHELL_SURROUNDINGS: JSON.stringify(surroundings) }),
      ...env,
    },
    stdio: ["ignore", "pipe", "pipe"],
  });
}

// Unset, since these variables would name folders of the real home.
const NO_USER_FOLDERS = {
  XDG_CACHE_HOME: undefined,
  XDG_CONFIG_HOME: undefined,
  XDG_DATA_HOME: undefined,
  XDG_DOWNLOAD_DIR: undefined,
  XDG_STATE_HOME: undefined,
};
