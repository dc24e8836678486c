/*
 * Starts the service from the command line, prints its addresses and a client's environment as
 * text or JSON, and closes it on a signal.
 */
import { parseArgs } from "node:util";
import { startService } from "./service.ts";

const { values } = parseArgs({
  options: { port: { type: "string", default: "0" }, packaged: { type: "boolean" }, json: { type: "boolean" } },
});

const service = await startService({ port: Number(values.port), packaged: values.packaged });
const { addresses, environment, browserArguments } = service;
if (values.json) {
  console.info(JSON.stringify({ addresses, environment, browserArguments }));
} else {
  console.info(`Workbench: ${addresses.web}/desktop\n\nEnvironment of a client that uses this service:`);
  for (const [name, value] of Object.entries(environment)) console.info(`  ${name}='${value}'`);
}

// `once` removes the handler after the first signal, so repeating that signal ends the process at
// once if closing hangs.
for (const signal of ["SIGHUP", "SIGINT", "SIGTERM"] as const) {
  process.once(signal, () => void service.close().then(() => process.exit(0)));
}
