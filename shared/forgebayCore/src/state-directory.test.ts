import { expect, test } from "vitest";
import { normalizeForgebayProfile, resolveForgebayProjectDir } from "./state-directory.ts";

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
