/*
 * Checks how paths are judged against a real folder tree: which places are blocked or sensitive,
 * what happens while entries vanish, and where the size limits lie. Each test builds its tree in a
 * fresh home folder and calls the inspection directly, without a worker process.
 */
import { execFileSync, spawn } from "node:child_process";
import {
  linkSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { inspectCopy } from "./inspect-copy.ts";

let home: string;
beforeEach(() => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "inspect-")));
});
afterEach(() => rmSync(home, { recursive: true }));

const inspect = (rawPath: string) => inspectCopy({ rawPath, home, userDataPath: join(home, "data") });

test("protected places are blocked or marked as sensitive, also when reached through links", async () => {
  for (const name of [".ssh/config", ".config/gh/hosts.yml", ".forgebay-dev/token", "data/log", "work/.forgebay"]) {
    mkdirSync(join(home, dirname(name)), { recursive: true });
    writeFileSync(join(home, name), "");
  }
  for (const name of ["elsewhere", "Library"]) mkdirSync(join(home, name));
  symlinkSync(join(home, "elsewhere"), join(home, ".forgebay"));
  symlinkSync(join(home, ".ssh"), join(home, "work/keys"));
  writeFileSync(join(home, ".netrc"), "");
  // A hard link has a path of its own that resolves to itself, so resolving links can't reveal
  // that this is the protected file.
  linkSync(join(home, ".netrc"), join(home, "work/logins"));

  // "~/elsewhere" is blocked only because ".forgebay" in the home folder links to it, while a
  // ".forgebay" inside "work" is fine. "/dev/null" exists but is neither a file nor a folder, so
  // it counts as not found.
  const expected = {
    "~": "blocked_path",
    "/": "blocked_path",
    "~/Library": "blocked_path",
    "~/.config": "blocked_path",
    "~/.forgebay-dev/token": "blocked_path",
    "~/elsewhere": "blocked_path",
    "~/data/log": "blocked_path",
    "~/.ssh/config": "sensitive",
    "~/work/keys": "sensitive",
    "~/.config/gh/hosts.yml": "sensitive",
    "~/work/logins": "sensitive",
    "~/work": "ok",
    "~/work/.forgebay": "ok",
    "~/missing": "not_found",
    "/dev/null": "not_found",
  };
  const judged: Record<string, string> = {};
  for (const path of Object.keys(expected)) {
    const inspection = await inspect(path);
    judged[path] = inspection.status === "ok" && inspection.sensitive ? "sensitive" : inspection.status;
  }
  expect(judged).toEqual(expected);
});

test("a folder can be inspected while a program changes it", async ({ signal }) => {
  const folder = join(home, "build");
  mkdirSync(folder);
  const work = "while :; do mkdir -p a/b; touch a/b/1 a/b/2 a/3; rm -r a; done";
  using builder = spawn("sh", ["-c", work], { cwd: folder, killSignal: "SIGKILL", signal, stdio: "ignore" });
  // Aborting the signal emits an error on the child process, which would be thrown if nothing
  // listened for it.
  builder.on("error", () => {});
  // Repeated, since an entry has to vanish between being listed and being looked at for the race
  // to show.
  for (let round = 0; round < 60; round++) expect(await inspect(folder)).toMatchObject({ status: "ok" });
});

test("more than 100 MB or 10,000 files are too large", async () => {
  const large = join(home, "large");
  writeFileSync(large, "");
  truncateSync(large, 104_857_600);
  // Exactly at the limit, which still passes. The file has a size but takes no blocks, so it is
  // counted as one that only the cloud holds.
  expect(await inspect(large)).toMatchObject({ status: "ok", cloudOnlyCount: 1 });
  truncateSync(large, 104_857_601);
  expect(await inspect(large)).toEqual({ status: "too_large" });

  mkdirSync(join(home, "many/empty"), { recursive: true });
  execFileSync("sh", ["-c", "seq 10000 | xargs touch"], { cwd: join(home, "many") });
  // The folder "empty" isn't counted, so the 10,000 files just fit. The link added next is number
  // 10,001.
  expect(await inspect("~/many")).toMatchObject({ status: "ok", fileCount: 10_000 });
  symlinkSync("1", join(home, "many/link"));
  expect(await inspect("~/many")).toEqual({ status: "too_large" });
});
