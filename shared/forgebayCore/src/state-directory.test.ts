/*
 * Checks which build profiles survive cleaning and which project ids are refused as folder names.
 */
import { expect, test } from "vitest";
import { normalizeForgebayProfile, resolveForgebayProjectDir } from "./state-directory.ts";

// Reserved names are compared after cleaning, so "-production-" gives null; "日本" becomes one dash,
// then nothing.
test.each([
  [" DEV ", "dev"],
  ["my team.two_x", "my-team-two_x"],
  ["--beta--", "beta"],
  ["日本", null],
  ["PROD", null],
  ["-production-", null],
  [undefined, null],
])("normalises the build's profile %j to %j", (raw, profile) => {
  expect(normalizeForgebayProfile(raw)).toBe(profile);
});

test.each(["../x", "a/b", "a\\b", "..", ".", "", "a\0"])("refuses the project id %j", (id) => {
  expect(() => resolveForgebayProjectDir(id, "/home/me")).toThrow("plain folder name");
});
