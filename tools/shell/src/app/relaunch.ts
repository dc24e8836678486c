import { spawn } from "node:child_process";
import { fileURLToPath } from "node:url";
import type { LaunchArguments } from "../launch-arguments.ts";

export interface Relaunch {
  args?: string[];
  execPath?: string;
}

const RUN = fileURLToPath(new URL("../run.ts", import.meta.url));

/** Starts the client anew, by default with the same arguments. */
export function relaunch({ execPath, args = process.argv.slice(1) }: Relaunch, { packaged, appDir }: LaunchArguments) {
  // Unpackaged, the app's folder is itself the first argument.
  const shellArgs = packaged ? [RUN, "--packaged", appDir] : [RUN];
  const argv = execPath ? args : [...process.execArgv, ...shellArgs, ...args];
  spawn(execPath ?? process.execPath, argv, { detached: true, stdio: "inherit" }).unref();
}
