/*
 * Gives a child process a `process.parentPort` on top of Node's own message channel, and holds
 * messages back until someone listens.
 */
import { EventEmitter } from "node:events";
import { refuseArchives } from "../refuse-archives.ts";

// Done here, since a utility process loads this module before its own script.
refuseArchives();
const port = new EventEmitter();
const waiting: unknown[] = [];
const deliver = (data: unknown) => port.emit("message", { data, ports: [] });

process.on("message", (data) => {
  if (port.listenerCount("message")) deliver(data);
  else waiting.push(data);
});
port.on("newListener", (event) => {
  // "newListener" fires before the listener is added, so delivery waits for a microtask; emitting
  // here would lose the messages.
  if (event === "message") queueMicrotask(() => waiting.splice(0).forEach(deliver));
});
process.on("disconnect", () => process.exit());

Object.assign(process, {
  parentPort: Object.assign(port, { postMessage: (message: unknown) => process.send?.(message) }),
});
