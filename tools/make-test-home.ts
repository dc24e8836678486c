import { spawnSync } from "node:child_process";
import { rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { makeRunFolder } from "./service/src/make-run-folder.ts";

/**
 * Gives the tests, and all that they start, a home folder of their own for this run: what people have set, for git above
 * all, would change what tests see. npm hands on where the person's cache and settings lie.
 */
export default async function makeTestHome(): Promise<void> {
  const home = await makeRunFolder(tmpdir(), "orvane-test-home");
  // Also when the run is broken off.
  process.once("exit", () => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  for (const name of Object.keys(process.env)) {
    if (/^(GIT_|GNUPGHOME$|XDG_\w+_HOME$)/.test(name)) delete process.env[name];
  }
  Object.assign(process.env, { GIT_CONFIG_NOSYSTEM: "1", HOME: home });
  // Debian does it for the whole computer.
  spawnSync("git", ["lfs", "install", "--skip-repo"]);
}
