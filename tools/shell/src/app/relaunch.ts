import { type StdioOptions, spawn } from "node:child_process";
import type { Server } from "node:net";
import { fileURLToPath } from "node:url";
import type { LaunchArguments } from "../launch-arguments.ts";

export interface Relaunch {
  args?: string[];
  execPath?: string;
}

const RUN = fileURLToPath(new URL("../run.ts", import.meta.url));

/** Where the next run finds the listener that it gets, among its open files. */
export const HEIRLOOM_FD = 3;

/** Starts the client anew, by default with the same arguments. */
export function relaunch(
  { execPath, args = process.argv.slice(1) }: Relaunch,
  { packaged, appDir }: LaunchArguments,
  heirloom?: Server,
) {
  // Unpackaged, the app's folder is itself the first argument.
  const shellArgs = packaged ? [RUN, "--packaged", appDir] : [RUN];
  const argv = execPath ? args : [...process.execArgv, ...shellArgs, ...args];
  // Node tells a listener's place among the open files nowhere else.
  const { fd } = (heirloom as { _handle?: { fd: number } } | undefined)?._handle ?? {};
  const stdio: StdioOptions = ["inherit", "inherit", "inherit", fd ?? "ignore"];
  spawn(execPath ?? process.execPath, argv, { detached: true, stdio }).unref();
}
