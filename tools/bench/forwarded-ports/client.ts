/** Runs the client's side of the forwarded ports. */
import { createForwards } from "../../../apps/desktop/src/ports/tunnel/testing.ts";
import type { Machine } from "./machine.ts";
import type { Programs } from "./programs.ts";

// The client logs every call, which would clutter the bench's output.
console.info = () => {};
const { machine, programs } = JSON.parse(process.argv[2]!) as { machine: Machine; programs: Programs };
const { forward } = await createForwards(machine, machine.token);
/** The local ports that lead to the programs. */
const forwarded: Programs = {
  greeting: await forward(programs.greeting),
  source: await forward(programs.source),
  sink: await forward(programs.sink),
};
process.send?.(forwarded);
process.once("disconnect", () => process.exit());
