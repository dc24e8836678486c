/*
 * Passes bench.ts and the command line's arguments to runOnProjectNode.
 */
import { runOnProjectNode } from "./setup.mjs";

runOnProjectNode("bench.ts", process.argv.slice(2));
