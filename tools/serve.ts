/*
 * Starts the service, then prints the workbench address and a shell command that launches a client
 * with the environment variables and switches the service reports. A signal closes the service
 * before the process exits.
 */
import { parseArgs } from "node:util";
import { installTestCodex } from "../apps/desktop/src/managed-codex/testing/install-test-codex.ts";
import { buildOwnLocalhost } from "./build-own-localhost.ts";
import { startService } from "./service/src/service.ts";

const { values } = parseArgs({
  options: { port: { type: "string", default: "0" }, packaged: { type: "boolean", default: false } },
});
const { packaged, port } = values;
await buildOwnLocalhost();
const service = await startService({ installCodex: installTestCodex, port: Number(port), packaged });

const variables = Object.entries(service.environment).map(([name, value]) => `${name}='${value}'`);
const start = packaged
  ? `NODE_OPTIONS=--import=${import.meta.resolve("./service/src/route-hosts.ts")} node_modules/.bin/node tools/shell/src/run.ts --packaged apps/desktop/build/packaged/app`
  : "npm start --";
const switches = service.browserArguments.map((argument) => `'${argument}'`);
console.info(`Workbench: ${service.addresses.web}/desktop\n\nA client that uses this service:`);
console.info([...variables, start, ...switches].join(" \\\n  "));

// The handler is removed after its first use, so a repeated signal of the same kind ends the
// process at once, even while closing still runs.
for (const signal of ["SIGHUP", "SIGINT", "SIGTERM"] as const) {
  process.once(signal, () => void service.close().then(() => process.exit(0)));
}
