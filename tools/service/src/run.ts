import { parseArgs } from "node:util";
import { startService } from "./service.ts";

const { values } = parseArgs({ options: { port: { type: "string", default: "4173" } } });
const service = await startService({ port: Number(values.port) });
console.info(`Web application: ${service.addresses.web}/desktop`);

for (const signal of ["SIGINT", "SIGTERM"] as const) {
  process.once(signal, () => void service.close().then(() => process.exit(0)));
}
