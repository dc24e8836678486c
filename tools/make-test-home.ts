import { spawnSync } from "node:child_process";
import { rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { makeRunFolder } from "./service/src/make-run-folder.ts";

/**
 * Gives the tests, and all that they start, a home folder of their own for this run: the person's settings, above all
 * for git, would change the results. The person's npm cache and settings stay in use, since npm names their paths in
 * variables.
 */
export default async function makeTestHome(): Promise<void> {
  const home = await makeRunFolder(tmpdir(), "orvane-test-home");
  // Removes the folder also when the run is interrupted.
  process.once("exit", () => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  for (const name of Object.keys(process.env)) {
    if (/^(GIT_|GNUPGHOME$|XDG_\w+_HOME$)/.test(name)) delete process.env[name];
  }
  Object.assign(process.env, { GIT_CONFIG_NOSYSTEM: "1", HOME: home });
  // Sets up Git LFS, as Debian does in the system's git settings, which the tests don't read.
  spawnSync("git", ["lfs", "install", "--skip-repo"]);
}
