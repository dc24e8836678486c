/*
 * Points git at a settings file that demands signed commits, through both HOME and git's own
 * variables, and checks that git no longer reads it after `makeTestHome`.
 */
import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import makeTestHome from "./make-test-home.ts";

test("tests ignore the person's git settings", async () => {
  const folder = mkdtempSync(join(tmpdir(), "settings-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const settings = join(folder, ".gitconfig");
  writeFileSync(settings, "[commit]\n\tgpgSign = true\n");
  const env = {
    GIT_CONFIG_GLOBAL: settings,
    GIT_CONFIG_NOSYSTEM: undefined,
    GIT_CONFIG_SYSTEM: settings,
    HOME: folder,
  };
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  onTestFinished(() => void vi.unstubAllEnvs());

  await makeTestHome();
  // Such hooks run last to first, so HOME still names the test home here. After the variables are
  // restored, `homedir()` would name the person's own folder.
  onTestFinished(() => rmSync(homedir(), { recursive: true }));
  const { stdout } = spawnSync("git", ["config", "--list"], { cwd: folder, encoding: "utf8" });
  expect(stdout).not.toContain("commit.gpgsign");
});
