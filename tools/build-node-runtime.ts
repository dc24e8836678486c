/*
 * Puts the Node that runs the build at the path where the packaged client looks for its runtime,
 * then npm beside it. A failed copy of Node stops the build, while trouble with npm only prints a
 * warning.
 */
import { cp, mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { resolveNpmCliInvocation } from "@orvane/forgebay-core/npm-invocation";
import { resolvePackagedDesktopNodeRuntimePath } from "../apps/desktop/src/managed-codex/build-managed-codex-command.ts";

/** Copies this Node and the computer's npm into an installed client, which runs programs from npm with them. */
export async function buildNodeRuntime(resourcesPath: string): Promise<void> {
  const runtime = resolvePackagedDesktopNodeRuntimePath(resourcesPath);
  await mkdir(dirname(runtime), { recursive: true });
  await cp(process.execPath, runtime);
  try {
    const [script] = resolveNpmCliInvocation().argsPrefix;
    if (!script) throw new Error("npm lies here in an unusual form.");
    const npm = join(dirname(runtime), "lib/node_modules/npm");
    // The script lies in npm's `bin`, so two steps up is the package: `npm/bin/npm-cli.js` gives
    // `npm`.
    await cp(join(dirname(script), ".."), npm, { recursive: true });
  } catch (error) {
    console.warn(`The installed client can't install Codex: ${errorMessage(error)}`);
  }
}
