/*
 * Tests reading NUL-separated output at three levels: the bare reader, fed by small `sh` scripts,
 * then git listings with their arguments and filters in a throwaway repository, then the previews
 * that collect the paths. The scripts control where chunks break, when the program ends and with
 * what exit code, which real git output wouldn't allow.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { buildDirtyWorktreeState, createPathPreviewAccumulator } from "./path-preview.ts";
import {
  buildUntrackedExactDirectoryExcludeArgs,
  buildUntrackedExcludeArgs,
  summarizeGitNullSeparatedPaths,
} from "./stream-git-paths.ts";
import { type OnEntry, streamNullSeparatedCommand } from "./stream-null-separated-command.ts";

/** Streams the output of a program that writes these bytes one chunk after another, then does the rest. */
function stream(chunks: readonly string[], onEntry: OnEntry, rest = "exit") {
  // As "latin1", each character of a chunk stands for one byte, so a case can cut a UTF-8
  // character in two. Every byte becomes an octal escape for `printf %b`: "a" is 97, or 141 in
  // octal, and gives `\0141`. That also keeps quotes and NULs out of the script.
  const encode = (chunk: string) => [...Buffer.from(chunk, "latin1")].map((byte) => `\\0${byte.toString(8)}`).join("");
  // Without the pauses, the pipe could hand over several writes as one chunk.
  const writes = chunks.map((chunk) => `printf %b '${encode(chunk)}'; sleep 0.05`);
  return streamNullSeparatedCommand("sh", ["-c", [...writes, rest].join("; ")], { cwd: ".", onEntry });
}

// In turn: a plain listing; empty entries, which are skipped, and a last entry without a NUL,
// which `end` delivers; "c" and "d", joined across two chunks; and an "ü" whose bytes C3 and BC
// come apart. The last case also shows that a byte order mark stays part of the name.
test.each([
  [["a\0b\0"], ["a", "b"]],
  [["\0\0a\0b"], ["a", "b"]],
  [
    ["a\0", "b\0c", "d\0"],
    ["a", "b", "cd"],
  ],
  [["\xef\xbb\xbfgr\xc3", "\xbcn\0"], ["\ufeffgrün"]],
])("output in the chunks %j holds the entries %j", async (chunks, expected) => {
  const entries: string[] = [];
  await stream(chunks, (entry) => void entries.push(entry));
  expect(entries).toEqual(expected);
});

// `exec` puts `sleep` in the shell's place, so stopping the child stops the sleep itself. The
// error from `onEntry` has to come through long before the 60 seconds are over.
test("each entry waits for the one before it, and a failure ends the program", async () => {
  const log: string[] = [];
  const entries = stream(
    ["a\0b\0c\0"],
    async (entry) => {
      log.push(`${entry} begins`);
      // Gives up a turn of the event loop. If the reader didn't wait, "b begins" would be logged
      // before "a ends".
      await new Promise(setImmediate);
      if (entry === "b") throw new Error("Enough.");
      log.push(`${entry} ends`);
    },
    "exec sleep 60",
  );
  await expect(entries).rejects.toThrow("Enough.");
  expect(log).toEqual(["a begins", "a ends", "b begins"]);
});

// The message is what the program wrote to stderr, trimmed, or else its exit code. A program
// killed by a signal has no exit code, hence "null".
test.each([
  ["echo ' fatal: broken ' >&2; exit 128", "fatal: broken"],
  ["exit 1", "sh exited 1"],
  ["kill $$", "sh exited null"],
])("a failed program makes the listing fail: %s", async (rest, message) => {
  await expect(stream(["a\0"], () => {}, rest)).rejects.toMatchObject({ message });
});

test("untracked files are counted with a filter, patterns and a path", async () => {
  const { root, createRepo, write } = createTestProject();
  createRepo("repo");
  const names = ["a", "b", "c", "dist/d", "web/dist/e", ".claude/worktrees/f", "web/.claude/worktrees/g"];
  write(Object.fromEntries(names.map((name) => [`repo/${name}`, ""])));
  const list = async (args: string[], filterPath?: (path: string) => Promise<boolean>) => {
    const listing = ["ls-files", "--others", ...args];
    return (
      await summarizeGitNullSeparatedPaths(join(root, "repo"), listing, { filterPath, previewLimit: 2 })
    ).snapshot();
  };
  const excludes = [
    ...["--exclude-standard", ...buildUntrackedExcludeArgs(["dist"])],
    ...buildUntrackedExactDirectoryExcludeArgs(["//.claude/worktrees//"]),
  ];
  // Left are a, b, c and web/.claude/worktrees/g. The name "dist" applies at any depth, but the
  // worktree folder only at the root, whatever slashes surround its path.
  expect(await list(excludes)).toEqual({ count: 4, preview: ["a", "b"], previewLimit: 2, truncated: true });
  // `-z` has to go before the first "--". After it, git would take `-z` for a path, as it does the
  // second "--" here. Two paths just fill the preview, so nothing is cut off.
  expect(await list(["--", "web", "--"])).toMatchObject({ count: 2, truncated: false });
  expect(await list([], async (path) => path === "c")).toMatchObject({ count: 1, preview: ["c"] });
  await expect(list(["--no-such-option"])).rejects.toThrow("unknown option");
});

test("a summary is truncated when one of its lists is", () => {
  const limits = [0, -1, Number.NaN, undefined, 3.7].map((previewLimit) =>
    createPathPreviewAccumulator({ previewLimit }),
  );
  expect(limits.map((paths) => paths.snapshot().previewLimit)).toEqual([100, 100, 100, 100, 3]);
  const [staged, unstaged, untracked] = [1, 1, 1].map((previewLimit) => createPathPreviewAccumulator({ previewLimit }));
  staged!.add("a");
  for (const path of ["b", "c"]) untracked!.add(path);
  const lists = { staged: staged!, unstaged: unstaged!, untracked: untracked! };
  // The untracked list counts two paths but shows one, which is enough to mark the whole summary
  // as truncated.
  expect(buildDirtyWorktreeState({ copyLocalChanges: null, ...lists })).toEqual({
    copyLocalChanges: null,
    stagedPathCount: 1,
    unstagedPathCount: 0,
    untrackedPathCount: 2,
    stagedPathPreview: ["a"],
    unstagedPathPreview: [],
    untrackedPathPreview: ["b"],
    pathPreviewLimit: 100,
    pathPreviewTruncated: true,
  });
});
