/*
 * Checks the exact text that `hideLocalFiles` returns, character by character, as parts of a frame
 * that name no file must stay as they were.
 */
import { expect, test } from "vitest";
import { hideLocalFiles } from "./hide-local-files.ts";

// Removing each ".." from "/../..../a/.." leaves "///a/", so the path can't climb out of
// /dev/null. The large number would be rounded if the frame were parsed and written again. The
// last three frames contain "localImage", so they get past the quick text search and must give
// null.
test.each([
  ["any other frame", '{"type":"image","path":"/a"}', '{"type":"image","path":"/a"}'],
  ["a picture", '{"type":"localImage","path":"/a"}', '{"type":"localImage","path":"/dev/null/a"}'],
  ["a path with dots", '{"path":"/../..../a/..","type":"localImage"}', '{"path":"/dev/null///a/","type":"localImage"}'],
  ["escaped letters", '{"type":"\\u006CocalAudio","path":"a"}', '{"type":"\\u006CocalAudio","path":"/dev/nulla"}'],
  [
    "several pictures, and a number too large for JavaScript",
    '{"n":9223372036854775807,"c":[{"type":"localImage","path":"/a"},{"type":"localImage","path":"/b"}, null]}',
    '{"n":9223372036854775807,"c":[{"type":"localImage","path":"/dev/null/a"},{"type":"localImage","path":"/dev/null/b"}, null]}',
  ],
  [
    "duplicate keys",
    '{"type":"localImage","path":"/a","path":"/b","type":"text"}',
    '{"type":"localImage","path":"/dev/null/a","path":"/dev/null/b","type":"text"}',
  ],
  ["invalid JSON", '{"type":"localImage","path":"/a"', null],
  ["deep nesting", `["localImage",${"[".repeat(500_000)}${"]".repeat(500_000)}]`, null],
  ["countless values", `["localImage"${",1".repeat(600_000)}]`, null],
])("paths in a machine's frame lead to no local file: %s", (_name, frame, expected) => {
  expect(hideLocalFiles(frame)).toBe(expected);
});
