/*
 * Passes its arguments, the test file filters, on to test.ts.
 */
import { runOnProjectNode } from "./setup.mjs";

runOnProjectNode("test.ts", process.argv.slice(2));
