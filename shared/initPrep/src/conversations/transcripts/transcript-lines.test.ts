/*
 * Checks how the first line and the complete JSON records of a transcript are read, using small
 * files on disk. Limits count bytes, which is why some samples contain "é", two bytes in UTF-8.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestProject } from "../../testing/create-test-project.ts";
import { readCompleteJsonRecordsHead, readFirstLine } from "./transcript-lines.ts";
import { withTranscript } from "./with-transcript.ts";

function writeTranscript(content: string): string {
  const { root, write } = createTestProject();
  write({ "x.jsonl": content });
  return join(root, "x.jsonl");
}

// In the case at the limit, 262,141 letters, two bytes for "é" and the line feed make 262,144
// bytes. A carriage return is removed only together with a line feed.
test.each([
  ["empty", "", null, false],
  ["ended by CRLF", "one\r\ntwo", "one", false],
  ["ended by the file", "one\r", "one\r", false],
  // Takes several reads.
  ["exactly as long as the limit", `${"x".repeat(262_141)}é\n`, `${"x".repeat(262_141)}é`, false],
  ["without an end before the limit", "x".repeat(262_144), "x".repeat(262_144), true],
])("reads a first line that is %s", async (_case, content, line, truncated) => {
  expect(await withTranscript(writeTranscript(content), readFirstLine)).toEqual({ line, truncated });
});

// The first four lines take 2, 2, 2 and 11 bytes, so a limit of 17 ends just before the last
// record. The 0 is never among the results.
test.each([
  ["all of a short file", 100, 80, [1, { a: "é" }, 2]],
  ["no more lines than wanted, counting blank ones", 100, 3, [1]],
  ["no line that goes beyond the limit", 17, 80, [1, { a: "é" }]],
])("records are read: %s", async (_case, maxBytes, maxLines, records) => {
  const filePath = writeTranscript('1\n\r\n0\n{"a":"é"}\n2');
  const found: unknown[] = [];
  await withTranscript(filePath, async (transcript) => {
    const records = readCompleteJsonRecordsHead(transcript, { maxBytes, maxLines });
    for await (const record of records) found.push(record);
  });
  expect(found).toEqual(records);
});
