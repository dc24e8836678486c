import { type StdioOptions, spawn } from "node:child_process";
import type { Server } from "node:net";
import { fileURLToPath } from "node:url";
import type { LaunchArguments } from "../launch-arguments.ts";

export interface Relaunch {
  args?: string[];
  execPath?: string;
}

const RUN = fileURLToPath(new URL("../run.ts", import.meta.url));

/** Where the next run finds the first listener that it gets, among its open files. */
export const HEIRLOOM_FD = 3;

/** Starts the client anew, by default with the same arguments. */
export function relaunch(
  { execPath, args = process.argv.slice(1) }: Relaunch,
  { packaged, appDir }: LaunchArguments,
  heirlooms: Server[],
) {
  // Unpackaged, the app's folder is itself the first argument.
  const shellArgs = packaged ? [RUN, "--packaged", appDir] : [RUN];
  const argv = execPath ? args : [...process.execArgv, ...shellArgs, ...args];
  // Node tells a listener's place among the open files nowhere else.
  const places = heirlooms.map((server) => (server as { _handle?: { fd: number } })._handle?.fd ?? "ignore");
  const stdio: StdioOptions = ["inherit", "inherit", "inherit", ...places];
  spawn(execPath ?? process.execPath, argv, { detached: true, stdio }).unref();
}
