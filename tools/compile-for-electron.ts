import { randomUUID } from "node:crypto";
import { renameSync } from "node:fs";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import { build, stop as stopCompiler } from "esbuild";

const cache = fileURLToPath(new URL("../node_modules/.cache/", import.meta.url));

/** Gives a file that Electron can preload: it loads no TypeScript. */
export async function compileForElectron(script: string): Promise<string> {
  const outfile = join(cache, `${basename(script, ".ts")}.cjs`);
  // Another run finds the old one or the new one.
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
  // Its process would stay for as long as this one.
  await stopCompiler();
  renameSync(draft, outfile);
  return outfile;
}
