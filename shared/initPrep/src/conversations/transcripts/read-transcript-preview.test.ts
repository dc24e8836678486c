/*
 * Checks the preview of a transcript through files on disk: the helpers write the given records to
 * `x.jsonl`, open it with `withTranscript` and read the preview. The cases cover what is cropped
 * or stripped from a message, which titles and messages win, how far the reading goes, and what
 * remains when nothing can be read.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestProject } from "../../testing/create-test-project.ts";
import { readCodexSessionMetadata } from "../scan/codex-session-metadata.ts";
import { readTranscriptPreview } from "./read-transcript-preview.ts";
import { withTranscript } from "./with-transcript.ts";

type Options = Parameters<typeof readTranscriptPreview>[1];

/**
 * Ends its lines with CRLF, so the tests that use it also show that the carriage return does no
 * harm.
 */
function preview(records: readonly unknown[], options?: Options) {
  return previewText(records.map((record) => `${JSON.stringify(record)}\r\n`).join(""), options);
}

function previewText(transcript: string, options?: Options) {
  const { root, write } = createTestProject();
  write({ "x.jsonl": transcript });
  return withTranscript(join(root, "x.jsonl"), (transcript) => readTranscriptPreview(transcript, options));
}

const agentsText = "# AGENTS.md instructions for /x\n\n<INSTRUCTIONS>\nWrite tests.\n</INSTRUCTIONS>";

// A text of 181 characters keeps 179 and gains three dots. With 178 letters and two emoji, the cut
// after 179 UTF-16 units would split the first emoji, so its half is dropped and 178 letters
// remain. The heading "are missing" stays because only a bare heading or one that goes on with "
// for " counts as instructions.
test.each([
  ["plain", "  Fix \u00a0 the\n\tbuild ", "Fix the build"],
  ["only white space", " \n", null],
  ["exactly as long as allowed", "x".repeat(180), "x".repeat(180)],
  ["too long", "x".repeat(181), `${"x".repeat(179)}...`],
  ["cut within a character", `${"x".repeat(178)}😀😀`, `${"x".repeat(178)}...`],
  ["cut by its agent within a character", "Hi \ud83d", "Hi \ufffd"],
  ["after instructions", `${agentsText}\nHello`, "Hello"],
  ["after a bare heading", "# AGENTS.md instructions \n</INSTRUCTIONS>Hello", "Hello"],
  ["another heading", "# AGENTS.md instructions are missing", "# AGENTS.md instructions are missing"],
  [
    "after tags in any letter case",
    "<Environment_Context>a</environment_CONTEXT>\n<turn_aborted></turn_aborted>Hello",
    "Hello",
  ],
  ["in a tag that never ends", "<environment_context>Hello", null],
  ["after skills and images", '<skill-set a="b">x</skill-set><image name=a.png>\n</image>\nHello', "Hello"],
  ["in a skill that never ends", "<skill>Hello</SKILL>", null],
  ["a picture's tag within a line", "<image> Hello", "<image> Hello"],
  ["in the second part", [{ type: "input_text", text: agentsText }, { content: [{ text: "Hello" }] }], "Hello"],
])("what a person sees of a message: %s", async (_case, content, text) => {
  expect((await preview([{ role: "user", content }])).firstUserMessage).toBe(text);
});

// The instructions strip down to null, which leaves the place of the first user message open for
// "First". The assistant's text keeps the same heading, as only user messages are stripped.
// "Guessed" replaces "Named" because it comes later. The bare string "title" contains a searched
// key, so it is parsed even after both messages are found, and must be tolerated although it is no
// object.
test("messages and titles are found in every form that agents write", async () => {
  const user = (text: string) => ({ type: "user", message: { content: text } });
  expect(
    await preview([
      { type: "user", content: "", message: { content: "hidden by an empty text" } },
      user(agentsText),
      user("First"),
      user("Second"),
      { type: "response_item", payload: { item: { role: "assistant", text: "# AGENTS.md instructions" } } },
      { type: "summary", summary: "About it", customTitle: "Named" },
      { type: "other", summary: "No summary", payload: { aiTitle: "Guessed" } },
      "title",
      { type: "last-prompt", payload: { lastPrompt: "Latest" } },
    ]),
  ).toEqual({
    title: "Guessed",
    latestPromptTitle: "Latest",
    firstUserMessage: "First",
    firstAssistantMessage: "# AGENTS.md instructions",
  });
});

test("the newest title counts, also at the end of a long transcript", async () => {
  // More than 200,000 bytes, so "New" lies beyond the 98,304 bytes read from the start but within
  // the 65,536 read from the end.
  const filler = Array.from({ length: 200 }, () => ({ type: "tool", output: "x".repeat(1_000) }));
  const records = [{ title: "Old" }, ...filler, { customTitle: "New" }];
  expect((await preview(records)).title).toBe("Old");
  expect((await preview(records, { includeTail: true })).title).toBe("New");
});

test("nested deeper than anybody writes, a message has no text", async () => {
  // At about 40,000 bytes the line fits into the first read, so a cut can't be why the text is
  // missing. `textFromValue` gives up after 16 levels.
  const content = `${"[".repeat(20_000)}"Hello"${"]".repeat(20_000)}`;
  expect((await previewText(`{"role":"user","content":${content}}`)).firstUserMessage).toBeNull();
});

test("a transcript that can't be read has no preview", async () => {
  const { root } = createTestProject();
  // The root is a folder, so reading it fails. A set with null alone proves that every field is
  // null.
  expect(new Set(Object.values(await withTranscript(root, readTranscriptPreview)))).toEqual(new Set([null]));
  // The metadata reader reports the error but still calls the session user-facing, so a failed
  // read doesn't hide a conversation as if it were internal.
  expect(await withTranscript(root, readCodexSessionMetadata)).toMatchObject({
    isUserFacingSession: true,
    parseError: expect.stringContaining("EISDIR"),
  });
});
