/*
 * Checks the alias rules, for the most part with a namespace of 16 characters, and the aliases
 * proposed for folder names.
 */
import { expect, test } from "vitest";
import { maxAliasLengthForPrefixLength, validateAliasForPrefixLength } from "./alias-naming.ts";
import { slugify } from "./slugify.ts";

// "fgb-" with 13 hexadecimal digits is allowed, because the reserved form needs a dash after the
// twelfth. "fgb-0123456789ab--" also breaks the dash rule, but the namespace is checked first.
test.each<[string, string]>([
  [" My-App ", "my-app"],
  ["fgb-0123456789abc", "fgb-0123456789abc"],
  ["a".repeat(46), "a".repeat(46)],
  [" ", "missing_alias"],
  ["FGB-0123456789AB-x", "reserved_namespace"],
  ["fgb-0123456789ab--", "reserved_namespace"],
  ...["my--app", "-app", "app-", "my_app", "my.app", "app\nb", "ä"].map((alias): [string, string] => [
    alias,
    "invalid_alias",
  ]),
  ["a".repeat(47), "alias_too_long"],
])("validates the alias %j: %s", (text, expected) => {
  const result = validateAliasForPrefixLength(text, 16);
  // One column serves both outcomes: the normalised alias on success, the error code otherwise.
  expect(result.ok ? result.alias : result.code).toBe(expected);
});

test("the length limit of an alias leaves room for the owner's namespace, and is at least one character", () => {
  expect(validateAliasForPrefixLength("a".repeat(47), 16)).toMatchObject({
    message: "alias too long: max length is 46 characters",
  });
  // 63 - (70 + 1) is negative, so the lower bound of 1 applies.
  expect(maxAliasLengthForPrefixLength(70)).toBe(1);
});

test.each([
  ["My cool_App!", "my-cool-app"],
  ["2024 Data", "2024-data"],
  ["___", "project"],
])("for a folder named %j, proposes the alias %j", (name, alias) => {
  expect(slugify(name)).toBe(alias);
});
