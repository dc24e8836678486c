import { enableCompileCache } from "node:module";
import { join } from "node:path";
import { parseLaunchArguments } from "./launch-arguments.ts";

// Compiling this program and the client at every start would take longer than Chromium needs.
enableCompileCache(join(import.meta.dirname, "../../../node_modules/.cache/shell"));

const launch = parseLaunchArguments(process.argv.slice(2));
if (launch) {
  const { runClient } = await import("./run-client.ts");
  runClient(launch);
} else {
  console.error("Usage: node run.ts [--packaged] <app folder> [client arguments]");
  process.exitCode = 2;
}
