/*
 * Checks that looking into a repository with git starts none of the programs that its settings,
 * hooks or files name. Most tests build a temporary project, plant commands that create a trace
 * file when they run, inspect the repository, and then look for traces. Two of them go on to run
 * plain git in the same project, which has to leave traces: that proves the trap works, so it must
 * come after the inspection. The rest cover refused indexes and settings, encrypted files, and the
 * list of overrides.
 */
import { createHash } from "node:crypto";
import {
  appendFileSync,
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { createTestProject, type TestProject } from "../testing/create-test-project.ts";
import { inspectGit } from "./inspection-git.ts";
import { buildProgramOverrides } from "./override-repository-programs.ts";
import { readIndexFacts } from "./read-index-facts.ts";
import { summarizeGitNullSeparatedPaths } from "./stream-git-paths.ts";

/** The length of the checksum at the end of every index. */
const CHECKSUM_BYTES = 20;

afterEach(() => vi.unstubAllEnvs());

/** Changes the files' modification time, so that git has to read them. */
function touch({ root }: TestProject, seconds: number) {
  // Git compares a file's size and times with those in the index, and reads the file if they
  // differ. Second 1 or 2 after the epoch can't match the time of the commit.
  for (const path of ["repo/file.txt", "repo/sub/lib.txt"]) utimesSync(join(root, path), seconds, seconds);
}

/** A repository and its submodule, which both name programs in every way by which an inspection could start them. */
function createHostileRepo() {
  const project = createTestProject();
  const traces = join(project.root, "traces");
  mkdirSync(traces);
  const leaveTrace = (name: string) => `touch '${join(traces, name)}'`;
  const attributes = "* filter=evil diff=evil\n";
  project.createRepo("library", { ".gitattributes": attributes, "lib.txt": "1\n" });
  project.createRepo("repo", { ".gitattributes": attributes, "file.txt": "1\n" });
  project.git("repo", "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", "../library", "sub");
  project.git("repo", "commit", "--quiet", "--message=Submodule");
  for (const [folder, gitDir] of [
    ["repo", "repo/.git"],
    ["repo/sub", "repo/.git/modules/sub"],
  ] as const) {
    const name = folder.replace("/", "-");
    const included = join(project.root, gitDir, "included");
    // The main settings file mentions no filter itself, so a search of its text alone would find
    // nothing. maySettingsHold therefore counts any include as a possible match.
    project.git(folder, "config", "include.path", "included");
    project.git(folder, "config", "--file", included, "filter.evil.clean", `${leaveTrace(`${name}-clean`)}; cat`);
    // With this, git fails if the clean command is empty. Turning the filter off therefore means
    // overriding this setting as well.
    project.git(folder, "config", "--file", included, "filter.evil.required", "true");
    project.git(folder, "config", "core.fsmonitor", leaveTrace(`${name}-monitor`));
    project.git(folder, "config", "diff.evil.command", leaveTrace(`${name}-diff`));
    project.git(folder, "config", "diff.external", leaveTrace(`${name}-external`));
    const hook = `${gitDir}/hooks/post-index-change`;
    project.write({ [hook]: `#!/bin/sh\n${leaveTrace(`${name}-hook`)}\n` });
    chmodSync(join(project.root, hook), 0o755);
  }
  touch(project, 1);
  return { project, repoRoot: join(project.root, "repo"), readTraces: () => readdirSync(traces) };
}

test("inspecting a repository writes nothing, and runs no program that it or its submodules name", async () => {
  const { project, repoRoot, readTraces } = createHostileRepo();
  project.write({ "repo/sub/lib.txt": "2\n", "repo/new.txt": "" });
  const indexes = ["repo/.git/index", "repo/.git/modules/sub/index"].map((path) => join(project.root, path));
  const readIndexes = () => indexes.map((path) => readFileSync(path, "latin1"));
  const before = readIndexes();
  const listings = [
    ["diff", "--name-only"],
    ["status", "--porcelain", "--untracked-files=no"],
    ["ls-files", "--others"],
  ];
  const paths = await Promise.all(listings.map((args) => summarizeGitNullSeparatedPaths(repoRoot, args)));
  // file.txt has a new time but the same content, so it isn't listed. The submodule counts as
  // changed because of its lib.txt. In " M sub", the blank first column says that nothing is
  // staged.
  expect(paths.map((accumulator) => accumulator.snapshot().preview)).toEqual([["sub"], [" M sub"], ["new.txt"]]);
  expect(readTraces()).toEqual([]);
  expect(readIndexes()).toEqual(before);

  // Without this protection, git does run the programs.
  touch(project, 2);
  project.git("repo", "diff", "--name-only");
  expect(readTraces()).toEqual(expect.arrayContaining(["repo-clean", "repo-hook", "repo-sub-clean"]));
});

test("no program of a submodule runs, even if a hostile index hides the submodule", async () => {
  const { project, repoRoot, readTraces } = createHostileRepo();
  // Removes the repository's own filter: inspection would turn it off, and with it the submodule's of the same name.
  project.git("repo", "config", "--unset", "include.path");
  const path = join(repoRoot, ".git/index");
  // The checksum covers all bytes before it, so it is cut off here and computed anew after the
  // change.
  const index = readFileSync(path).subarray(0, -CHECKSUM_BYTES);
  // An entry's mode is a big-endian number: 0o160000, a submodule, is 00 00 e0 00. The new mode
  // ends in 01. Git looks at the type bits and still sees a submodule, while a comparison with
  // exactly 160000 would miss it. If the bytes weren't found, the offset -1 would make the write
  // throw.
  index.writeUInt32BE(0o160001, index.indexOf(Buffer.from([0, 0, 0xe0, 0])));
  writeFileSync(path, Buffer.concat([index, createHash("sha1").update(index).digest()]));
  await inspectGit(repoRoot, ["diff", "--name-only"]);
  expect(readTraces()).toEqual([]);
});

test("refuses an index that names the repository as its own submodule", async () => {
  const { createRepo, git, root } = createTestProject();
  createRepo("repo");
  createRepo("repo/sub");
  git("repo", "add", "sub");
  const path = join(root, "repo/.git/index");
  const index = readFileSync(path).subarray(0, -CHECKSUM_BYTES);
  // "./." is as long as "sub", so the entry's length and padding stay right. Joined to the
  // repository's folder, it leads to that folder itself.
  index.write("./.", index.indexOf("sub\0"));
  writeFileSync(path, Buffer.concat([index, createHash("sha1").update(index).digest()]));
  await expect(readIndexFacts(join(root, "repo"))).rejects.toThrow('names "./."');
});

/** Each hides a filter from inspection. Returns the settings file that will define it, and the filter's name. */
const HIDING_PLACES: Record<string, (project: TestProject) => [config: string, filter: string]> = {
  "a name that isn't Unicode"({ root, write }) {
    // Has the same length as before, so that git has to read the file.
    write({ "repo/README.md": "Howdy\n" });
    // In latin1, \xff is written as the single byte ff, which isn't valid UTF-8. Read as UTF-8 it
    // turns into U+FFFD, so an override would name another filter; buildProgramOverrides refuses
    // such a key.
    writeFileSync(join(root, "repo/.gitattributes"), "* filter=\xff\n", "latin1");
    return ["repo/.git/config", "\xff"];
  },
  "a git directory behind a link to a file"({ root }) {
    renameSync(join(root, "repo/sub/.git"), join(root, "repo/sub/pointer"));
    symlinkSync("pointer", join(root, "repo/sub/.git"));
    return ["repo/.git/modules/sub/config", "evil"];
  },
  "a git directory beside a link's target"({ root, write }) {
    symlinkSync("../.git/objects", join(root, "repo/sub/link"));
    // The file system follows the link first: link/.. is repo/.git, which leads to
    // repo/.git/modules/sub. Shortening the text instead would give repo/sub/modules/sub, where an
    // empty settings file waits as a decoy.
    write({ "repo/sub/.git": "gitdir: link/../modules/sub\n", "repo/sub/modules/sub/config": "" });
    return ["repo/.git/modules/sub/config", "evil"];
  },
  "a submodule outside its parent's folder"({ git }) {
    const commit = git("library", "rev-parse", "HEAD").trim();
    git("repo/sub", "update-index", "--add", "--cacheinfo", `160000,${commit},library`);
    // Counted from repo/.git/modules/sub, four steps up is the project's root. The entry "library"
    // thus means the library folder there, which isn't inside repo/sub; listSubmodules finds it by
    // asking git for the top level.
    git("repo/sub", "config", "core.worktree", "../../../..");
    return ["library/.git/config", "evil"];
  },
  ...(process.platform === "linux" && {
    "a submodule whose name isn't Unicode"({ git, root }) {
      git("repo/sub", "config", "--unset", "core.worktree");
      renameSync(join(root, "repo/sub"), Buffer.from(`${root}/repo/\xff`, "latin1"));
      git("repo", "add", "--all");
      return ["repo/.git/modules/sub/config", "evil"];
    },
  }),
};

test.each(Object.entries(HIDING_PLACES))("doesn't run a filter that is hidden by %s", async (_place, hide) => {
  const project = createTestProject();
  const { createRepo, git, root } = project;
  createRepo("library", { ".gitattributes": "* filter=evil\n" });
  createRepo("repo");
  git("repo", "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", "../library", "sub");
  // Makes git read the files again.
  for (const folder of ["library", "repo/sub"]) utimesSync(join(root, folder, ".gitattributes"), 1, 1);
  // Runs before the filter is defined, since some hiding places call git themselves and could set
  // the trace off too early.
  const [config, filter] = hide(project);
  const program = `touch '${root}/trace'; cat`;
  // The quotes around the program matter: in git's settings, a bare semicolon starts a comment and
  // would cut off "cat".
  appendFileSync(join(root, config), `[filter "${filter}"]\n\tclean = "${program}"\n`, "latin1");
  // Inspection may also refuse such a repository.
  await inspectGit(join(root, "repo"), ["status", "--porcelain"]).catch(() => {});
  expect(existsSync(join(root, "trace"))).toBe(false);
  git("repo", "status");
  expect(existsSync(join(root, "trace"))).toBe(true);
});

test("a repository's own program named git isn't run, even if PATH has a relative folder", async () => {
  const project = createTestProject();
  project.createRepo("repo", { "bin/git": `#!/bin/sh\ntouch '${project.root}/trace'\n` });
  chmodSync(join(project.root, "repo/bin/git"), 0o755);
  vi.stubEnv("PATH", `./bin:${process.env.PATH}`);
  await inspectGit(join(project.root, "repo"), ["rev-parse", "HEAD"]);
  expect(existsSync(join(project.root, "trace"))).toBe(false);
});

test("looking into a partial clone doesn't run the program that it names for fetching", async () => {
  const project = createTestProject();
  project.createRepo("source", { "folder/file.txt": "1\n" });
  project.git("source", "config", "uploadpack.allowFilter", "true");
  project.git(".", "clone", "--quiet", "--no-checkout", "--filter=tree:0", `file://${project.root}/source`, "repo");
  project.git("repo", "config", "remote.origin.uploadpack", `touch '${project.root}/trace'; git-upload-pack`);
  const look = inspectGit(join(project.root, "repo"), ["rev-list", "--objects", "HEAD"]);
  await expect(look).rejects.toThrow();
  // With a sparse index, git has to read the missing folder.
  project.git("source", "sparse-checkout", "set", "--cone", "--sparse-index", "other");
  copyFileSync(join(project.root, "source/.git/index"), join(project.root, "repo/.git/index"));
  await inspectGit(join(project.root, "repo"), ["diff", "--name-only"]);
  expect(existsSync(join(project.root, "trace"))).toBe(false);
});

test("the person's own filters stay on, even if the repository defines one with the same name", async () => {
  const project = createTestProject();
  project.write({ settings: '[filter "case"]\n\tclean = tr A-Z a-z\n' });
  vi.stubEnv("GIT_CONFIG_GLOBAL", join(project.root, "settings"));
  project.createRepo("repo", { ".gitattributes": "* filter=case\n", "file.txt": "text\n" });
  project.git("repo", "config", "filter.case.clean", `touch '${project.root}/trace'; cat`);
  // The person's filter turns TEXT into the stored text, so nothing has changed. With the filter
  // off, or with the repository's cat, the file would be listed.
  project.write({ "repo/file.txt": "TEXT\n" });
  const changed = await summarizeGitNullSeparatedPaths(join(project.root, "repo"), ["diff", "--name-only"]);
  expect(changed.snapshot().preview).toEqual([]);
  expect(existsSync(join(project.root, "trace"))).toBe(false);
});

test("the plain text of files that git has encrypted doesn't count as a change", async () => {
  const project = createTestProject();
  const { createRepo, git, root, write } = project;
  createRepo("repo", { ".gitattributes": "*.key filter=git-crypt\n", "a.txt": "" });
  // Stands in for git-crypt, which sets itself up like this.
  git("repo", "config", "filter.git-crypt.clean", "tr a-z n-za-m");
  write({ "repo/new name.key": "secret" });
  git("repo", "add", "--all");
  git("repo", "commit", "--quiet", "--message=Key");
  write({ "repo/a.txt": "changed", "repo/new name.key": "another secret" });
  const diff = await inspectGit(join(root, "repo"), ["diff", "HEAD"]);
  expect(diff).toContain("+changed");
  expect(diff).not.toContain("secret");
});

test("a file that changed at the moment when git wrote its index counts as changed", async () => {
  const project = createTestProject();
  project.createRepo("repo");
  // The test can set a file's modification time but not its change time, which would otherwise
  // give the second write away.
  project.git("repo", "config", "core.trustctime", "false");
  const setTime = (path: string) => utimesSync(join(project.root, path), 1_000_000, 1_000_000);
  for (const content of ["1", "2"]) {
    project.write({ "repo/file.txt": content });
    setTime("repo/file.txt");
    if (content === "1") project.git("repo", "add", "file.txt");
  }
  // Both contents have one byte and the same time, so only reading the file shows the change. Git
  // does that if the index isn't newer than the file. copyIndex keeps it so: 1,000,000,000 ms
  // becomes 999,999,999 for the copy.
  setTime("repo/.git/index");
  expect(await inspectGit(join(project.root, "repo"), ["diff", "--name-only"])).toBe("file.txt");
});

test("a repository with a setting that can't be overridden is refused", async () => {
  const project = createTestProject();
  project.createRepo("repo");
  // As an argument, filter.a=b.clean= would be split at its first "=" and set filter.a instead,
  // leaving the program on.
  appendFileSync(join(project.root, "repo/.git/config"), '[filter "a=b"]\n\tclean = evil\n');
  await expect(inspectGit(join(project.root, "repo"), ["diff", "--name-only"])).rejects.toThrow("can't be turned off");
});

test("programs in the settings of Git LFS and of newer git versions are turned off, too", () => {
  const settings = [
    ["local", "filter.plain"],
    ["local", "hook.my.tool.event\npost-index-change"],
    ["local", "hook.my.tool.command\nevil"],
    ["worktree", "lfs.extension.my.tool.clean\nevil"],
    ["local", "filter.evil.smudge\nevil"],
    ["local", "filter.lfs.required"],
    ["global", "filter.lfs.required"],
    ["global", "hook.own.command\nmine"],
  ];
  // The input alternates scope and key, with a line break before a value. The global
  // filter.lfs.required has no value, so it counts as true and wins over the empty default.
  // filter.plain and the event name no program, and the global hook belongs to the person.
  expect(buildProgramOverrides([`${settings.flat().join("\0")}\0`])).toEqual([
    ...["-c", "hook.my.tool.command=true"],
    ...["-c", "lfs.extension.my.tool.clean=cat"],
    ...["-c", "filter.evil.smudge="],
    ...["-c", "filter.lfs.required=true"],
  ]);
});
