import { type ChildProcess, fork } from "node:child_process";
import { EventEmitter } from "node:events";
import { fileURLToPath } from "node:url";
import type {
  PlatformUtilityProcess,
  PlatformUtilityProcessChild,
} from "../../../../apps/desktop/src/platform/system.ts";

const PARENT_PORT = fileURLToPath(new URL("./parent-port.ts", import.meta.url));

/** Runs a script in a process of its own, which talks through `process.parentPort`. */
export const utilityProcess: PlatformUtilityProcess = {
  fork(modulePath, args = []) {
    const child = fork(modulePath, args, { execArgv: ["--import", PARENT_PORT], serialization: "advanced" });
    return wrap(child);
  },
};

function wrap(child: ChildProcess): PlatformUtilityProcessChild {
  const events = new EventEmitter();
  child.on("message", (message) => events.emit("message", message));
  child.on("exit", (code) => events.emit("exit", code ?? 1));
  child.on("error", (error) => console.error(error));
  return Object.assign(events, {
    kill: () => child.kill(),
    // Like Electron, drops what is sent to a process that has gone.
    postMessage: (message: unknown) => void (child.connected && child.send(message as object)),
  });
}
