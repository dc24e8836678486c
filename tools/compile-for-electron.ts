import { randomUUID } from "node:crypto";
import { renameSync } from "node:fs";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import { build, stop as stopCompiler } from "esbuild";

const cache = fileURLToPath(new URL("../node_modules/.cache/", import.meta.url));

/** Compiles a script to a file that Electron can preload: Electron loads no TypeScript. */
export async function compileForElectron(script: string): Promise<string> {
  const outfile = join(cache, `${basename(script, ".ts")}.cjs`);
  // A run at the same time finds either the old file or the new one, never half of it.
  const draft = join(cache, `${randomUUID()}.cjs`);
  await build({
    bundle: true,
    entryPoints: [script],
    external: ["electron"],
    format: "cjs",
    logLevel: "warning",
    outfile: draft,
    platform: "node",
  });
  // Ends the compiler's process, which would otherwise run as long as this process.
  await stopCompiler();
  renameSync(draft, outfile);
  return outfile;
}
