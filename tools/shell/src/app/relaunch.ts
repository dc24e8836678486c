import { type StdioOptions, spawn } from "node:child_process";
import type { Server } from "node:net";
import { fileURLToPath } from "node:url";
import type { LaunchArguments } from "../launch-arguments.ts";

export interface Relaunch {
  args?: string[];
  execPath?: string;
}

const RUN = fileURLToPath(new URL("../run.ts", import.meta.url));

/** The file descriptor of the first listener that the next run inherits. */
export const HEIRLOOM_FD = 3;

/** Starts the client again, by default with the same arguments. */
export function relaunch(
  { execPath, args = process.argv.slice(1) }: Relaunch,
  { packaged, appDir }: LaunchArguments,
  heirlooms: Server[],
) {
  // As in Electron, `args` begin with the app's folder unless the client is packaged.
  const shellArgs = packaged ? [RUN, "--packaged", appDir] : [RUN];
  const argv = execPath ? args : [...process.execArgv, ...shellArgs, ...args];
  // Node has no public way to get a listener's file descriptor.
  const places = heirlooms.map((server) => (server as { _handle?: { fd: number } })._handle?.fd ?? "ignore");
  const stdio: StdioOptions = ["inherit", "inherit", "inherit", ...places];
  spawn(execPath ?? process.execPath, argv, { detached: true, stdio }).unref();
}
