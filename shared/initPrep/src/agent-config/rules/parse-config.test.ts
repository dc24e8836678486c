import { expect, test } from "vitest";
import { parseCodexConfigToml } from "./codex-config.ts";
import { findJsonError } from "./find-json-error.ts";
import { parseJsonRecordBestEffort } from "./parse-json-record.ts";

test.each([
  ["a forgotten comma", '{\n  "a": "s3cret"\n  "b": 1\n}', "Invalid JSON at line 3, column 3."],
  ["a comment", '{ // s3cret\n"a": 1 }', "Invalid JSON at line 1, column 3."],
  ["an unquoted word", '{"token": s3cret}', "Invalid JSON at line 1, column 11."],
  ["a missing brace at the end", '{"token": "s3cret"', "Invalid JSON at line 1, column 19."],
  ["an empty file", "", "Invalid JSON at line 1, column 1."],
  ["a list", '["s3cret"]', "Expected JSON object in file."],
])("a warning about JSON quotes nothing from the file: %s", (_case, text, message) => {
  expect(parseJsonRecordBestEffort(text, "file")).toEqual({ data: null, parseWarnings: [`file: ${message}`] });
});

test("a warning about TOML gives the position and quotes nothing from the file", () => {
  expect(parseCodexConfigToml('model = "x"\ntoken = s3cret\n', "file")).toEqual({
    data: null,
    parseWarnings: ["file: Invalid TOML at line 2, column 9."],
  });
});

test("accepts JSON that begins with a byte-order mark", () => {
  expect(parseJsonRecordBestEffort(Buffer.from('\uFEFF{"a":1}'), "file").data).toEqual({ a: 1 });
});

test("finds an error in exactly the texts that JSON.parse refuses", () => {
  const text = '{"a": [1, -2.5e+3, true, {}], "b\\u00e9": {"c": null, "d": "x\\n"}, "e": [] }\n';
  const misjudged = [...text].flatMap((_, index) =>
    ["", '"', "}", "]", ",", ":", "0", "\\", " "]
      .map((replacement) => text.slice(0, index) + replacement + text.slice(index + 1))
      .filter((changed) => isJson(changed) !== (findJsonError(changed) === null)),
  );
  expect(misjudged).toEqual([]);
});

function isJson(text: string): boolean {
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}
