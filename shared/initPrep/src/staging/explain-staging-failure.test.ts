/*
 * Checks which staging failures get advice for the person, and that the error's own message
 * survives in each case.
 */
import { expect, test } from "vitest";
import { explainStagingFailure } from "./explain-staging-failure.ts";

/**
 * The staging root has to be a real folder with some free space, because the free space of its
 * disk is looked up; on a full disk each case would get the disk advice.
 */
const place = { projectRoot: "/work/shop", stagingRoot: "/tmp" };

test.each([
  ["ENOSPC", undefined, /enough free disk space/],
  ["Out of diskspace", undefined, /enough free disk space/],
  ["EACCES", "/work/shop/data/key", /^"data\/key" can't be read/],
  ["EPERM", "/home/mira/.npmrc", /^"\/home\/mira\/.npmrc" can't be read/],
  ["EACCES", "/tmp/1/data/key", undefined],
  ["ENOENT", "/work/shop/data/key", /^"data\/key" isn't there any more/],
  ["EISDIR", "/work/shop/data/key", undefined],
])("says what people can do about %s at %s, if anything", async (code, path, userMessage) => {
  // The code and path sit on the cause, so the search has to go past the outer error.
  const failure = new Error(`It failed: ${code}`, { cause: Object.assign(new Error(code), { code, path }) });
  const explained = await explainStagingFailure(failure, place);
  expect(explained).toMatchObject({ message: `It failed: ${code}` });
  if (userMessage) expect(explained).toMatchObject({ userMessage: expect.stringMatching(userMessage) });
  else expect(explained).not.toHaveProperty("userMessage");
});

test("a failure that has its own text keeps it", async () => {
  const userMessage = 'The conversation "Fix the build" was deleted.';
  // Without its own text, this code and path would get the advice for a missing file.
  const failure = Object.assign(new Error(), {
    code: "ENOENT",
    path: "/home/mira/.codex/sessions/1.jsonl",
    userMessage,
  });
  expect(await explainStagingFailure(failure, place)).toHaveProperty("userMessage", userMessage);
});
