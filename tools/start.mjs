/*
 * Passes the command line's arguments on to start.ts through runOnProjectNode.
 */
import { runOnProjectNode } from "./setup.mjs";

runOnProjectNode("start.ts", process.argv.slice(2));
