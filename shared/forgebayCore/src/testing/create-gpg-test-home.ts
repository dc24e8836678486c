import { spawnSync } from "node:child_process";
import { mkdtempSync, readdirSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { onTestFinished } from "vitest";

/** A home folder for one test, on a path short enough for gpg's sockets. Gpg's agents end with it after the test. */
export function createGpgTestHome(): string {
  const homeDir = realpathSync(mkdtempSync(join(tmpdir(), "g-")));
  onTestFinished(() => {
    for (const folder of readdirSync(homeDir, { encoding: "utf8", recursive: true })) {
      if (basename(folder) !== "private-keys-v1.d") continue;
      const env = { ...process.env, GNUPGHOME: join(homeDir, dirname(folder)) };
      spawnSync("gpgconf", ["--kill", "all"], { env });
    }
    rmSync(homeDir, { recursive: true, force: true, maxRetries: 5 });
  });
  return homeDir;
}
