import { expect, test } from "vitest";
import { resolveSelectedAliasFromUrl } from "./selected-alias.ts";

test.each([
  ["https://app.example/desktop?box=my+web&box=other", "my web"],
  ["https://app.example/desktop?box=%20", null],
  ["/desktop?box=web", null],
])("finds the alias that %s selects: %s", (url, alias) => {
  expect(resolveSelectedAliasFromUrl(url)).toBe(alias);
});
