/*
 * Fixes the exact wording and the edge cases of the texts that people read before they decide. The
 * first tables cover `describeDisplayText` and `previewDisplayText`: which characters become
 * visible tokens, how lines are counted and where a preview is cut. The later tests cover the
 * texts for time-outs, sizes, risks and copy warnings. These functions take plain values and
 * return strings or small objects, so no page is built.
 */
import { expect, test } from "vitest";
import { describeDisplayText, previewDisplayText } from "./display-text.ts";
import {
  describeComputerRequestRisk,
  describeCopySize,
  describeCopyWarnings,
  formatComputerBytes,
  formatComputerTimeout,
} from "./request-texts.ts";

test.each([
  ["ls\rrm -rf ~", "ls", "{000D}", "rm -rf ~"],
  ["a\u200b\u200bb", "a", "{200B}", "{200B}", "b"],
  ["cp \u202etxt.exe", "cp ", "{202E}", "txt.exe"],
  ["\u{e0041}\ud800", "{E0041}", "{D800}"],
  ["\u00a0\u2028\u0085\x1b", "{00A0}", "{2028}", "{0085}", "{001B}"],
  ["👩\u200d💻 ❤\ufe0f", "👩", "{200D}", "💻 ❤\ufe0f"],
  ["a\u3164b\u2800c\u{e0100}\u{e0101} \ufe00", "a", "{3164}", "b", "{2800}", "c\u{e0100}", "{E0101}", " ", "{FE00}"],
  ["a\tb c\nd", "a\tb c\nd"],
  [""],
])("shows each hidden character as a token of its own: %j", (text, ...parts) => {
  const { hasEscapes, parts: described } = describeDisplayText(text);
  expect(described.map(({ kind, value }) => (kind === "escape" ? value.replace("\\u", "") : value))).toEqual(parts);
  // The expected flag is derived from the row itself: a part that starts with "{" stands for a
  // token.
  expect(hasEscapes).toBe(parts.some((part) => part.startsWith("{")));
});

// Only line feeds at the very end are dropped. A last line with just a space still counts, and so
// do the 300,000 empty lines before the "a". The title uses the row's index, which keeps that long
// text out of the test's name.
test.each([
  ["ls\n\n\n", 1],
  ["\n\n", 1],
  ["a\n \n", 2],
  ["a\rb", 1],
  ["a\n\u200b\nb", 3],
  [`${"\n".repeat(300_000)}a`, 300_001],
])("lines are counted without the empty ones at the end (%#)", (text, lineCount) => {
  expect(describeDisplayText(text).lineCount).toBe(lineCount);
});

// With a limit of 48, the text of 46 x and " yz" has 49 characters and is cut to 47; the space at
// the end is then trimmed. For the emoji the cut at 47 leaves half of a surrogate pair, which is
// removed. "ls…" is short, but the mark tells that another line follows.
test.each([
  ["", ""],
  ["\n \n", ""],
  ["\n  \ufeffls -l  \n", "ls -l"],
  ["\u200bls", "\\u{200B}ls"],
  ["ls\npwd", "ls…"],
  ["x".repeat(48), "x".repeat(48)],
  [`${"x".repeat(46)} yz`, `${"x".repeat(46)}…`],
  [`${"x".repeat(46)}😀y`, `${"x".repeat(46)}…`],
])("previews a text as one line that shows hidden characters and marks what is cut: %j", (text, preview) => {
  expect(previewDisplayText(text, 48)).toBe(preview);
});

test("time-outs and sizes are worded as on the person's phone", () => {
  // Values round to whole seconds first, so 59,500 ms becomes 60 seconds and reads "1 minute". 90
  // seconds isn't a whole number of minutes and stays in seconds, and an hour stays in minutes.
  expect([0, 500, 1_500, 59_500, 90_000, 120_000, 3_600_000].map(formatComputerTimeout)).toEqual([
    "0 seconds",
    "1 second",
    "2 seconds",
    "1 minute",
    "90 seconds",
    "2 minutes",
    "60 minutes",
  ]);
  // The unit is chosen before rounding: 1,048,575 bytes is one short of a megabyte and reads
  // "1024.0 KB". 1,280 / 1,024 is 1.25 and reads "1.3 KB". Megabytes are the largest unit here.
  expect([1, 1_023, 1_280, 1_048_575, 1_048_576, 5 * 1024 ** 3].map(formatComputerBytes)).toEqual([
    "1 bytes",
    "1023 bytes",
    "1.3 KB",
    "1024.0 KB",
    "1.0 MB",
    "5120.0 MB",
  ]);
  // A folder's size starts with the number of files, while a single file gives only its size.
  expect(describeCopySize({ itemKind: "folder", fileCount: 3, sizeBytes: 1_536 })).toBe("3 files, 1.5 KB");
  expect(describeCopySize({ itemKind: "file", fileCount: 1, sizeBytes: 7 })).toBe("7 bytes");
});

test("the texts say what a request can lead to", () => {
  const copy = { operation: "get", forgebayName: "tidewatch" } as const;
  expect(describeComputerRequestRisk({ ...copy, sourceRole: "primary" })).toContain("this project's Template box");
  expect(describeComputerRequestRisk({ ...copy, sourceRole: "thread" })).toContain("saved on tidewatch, where");
  expect(describeComputerRequestRisk({ ...copy, operation: "run", sourceRole: "primary" })).toContain("run as you");
  // The order is part of the expectation: the warning about keys comes before the notice about
  // downloads, and the page shows them in the order of this list.
  expect(describeCopyWarnings({ sensitive: true, cloudOnlyCount: 2 })).toEqual([
    { tone: "warning", text: "This folder can hold keys or passwords." },
    {
      tone: "notice",
      text: "2 files are stored only in the cloud, so copying will download them first.",
    },
  ]);
  expect(describeCopyWarnings({ sensitive: false, cloudOnlyCount: 0 })).toEqual([]);
});
