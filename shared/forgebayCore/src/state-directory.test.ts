import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import {
  loadConfig,
  normalizeForgebayProfile,
  resolveConfigPath,
  resolveForgebayDir,
  resolveForgebayProjectDir,
} from "./state-directory.ts";

test.each([
  [" DEV ", "dev"],
  ["my team.two_x", "my-team-two_x"],
  ["--beta--", "beta"],
  ["日本", null],
  ["PROD", null],
  ["-production-", null],
  [undefined, null],
])("the build's profile %j is %j", (raw, profile) => {
  expect(normalizeForgebayProfile(raw)).toBe(profile);
});

test.each(["../x", "a/b", "a\\b", "..", ".", "", "a\0"])("the project id %j can't lead elsewhere", (id) => {
  expect(() => resolveForgebayProjectDir(id, "/home/me")).toThrow("plain folder name");
});

test("the configuration is optional, but a damaged one is reported", async () => {
  const homeDir = mkdtempSync(join(tmpdir(), "orvane-state-"));
  expect(await loadConfig({ homeDir })).toBeNull();
  mkdirSync(resolveForgebayDir(homeDir));
  writeFileSync(resolveConfigPath(homeDir), "{");
  await expect(loadConfig({ homeDir })).rejects.toThrow(SyntaxError);
  rmSync(homeDir, { recursive: true });
});
