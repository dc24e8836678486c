import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { basename, isAbsolute, join } from "node:path";
import { findEntry } from "./find-entry.ts";
import { isFile } from "./is-file.ts";
import { ignoreExit, runGit } from "./run-command.ts";

/** Exit code of `git config`. */
const NOT_FOUND = 1;

const PERSONAL_FILES = [".gitconfig", ".config/git/config"];

const DRIVER_SETTINGS = "^(diff|filter|merge)\\..*\\.";
const PROGRAM_SETTING = /\.(?:clean|command|driver|process|smudge|textconv)$/;
/** Git LFS keeps it: without its program, large files would get into the history. */
const REQUIRED_SETTING = /^filter\.(?!lfs\.).*\.required$/s;

/** Of git-crypt and its like, whose key stays here. After a clone, nobody has them. */
const ENCRYPTION_DRIVER = /crypt/i;

/** Machines have these, too. */
const COMMON_PROGRAM = /^\/(?:usr\/)?bin\//;
const OWN_PROGRAM = /^\s*(?:\w+=\S*\s+)*["']?(?:~|\$\{?HOME\b|\/(?!(?:usr\/)?bin\/))/;

/**
 * Takes the drivers out of copied settings whose programs only this computer has: git would fail over each of their files. The
 * others stay, as some keep secrets out of what is committed. A machine may lack their programs, so git may go on without them.
 */
export async function adaptDrivers(copyRoot: string, ...sources: readonly string[]): Promise<void> {
  const [personal, ...files] = await Promise.all([
    readPersonalFilters(),
    ...sources.map((source) => readDrivers(source, join(copyRoot, basename(source)))),
  ]);
  // Half a driver does harm: git can't merge by one that has only a name.
  const stayHere = new Set(files.flatMap(({ all }) => all.filter(needsThisComputer).map(({ driver }) => driver)));
  for (const { all, copy, own } of files) {
    const edit = (...args: string[]) => runGit("/", ["config", "--file", copy, ...args]);
    const removed = own.filter(({ driver }) => stayHere.has(driver));
    // By its section, git wouldn't find a driver that is written as "[Filter …]".
    for (const key of new Set(removed.map(({ key }) => key))) await edit("--unset-all", key);
    const kept = all.filter(({ driver }) => !removed.some((setting) => setting.driver === driver));
    const isMain = basename(copy) === "config" && findEntry(copy)?.isFile();
    const keys = [...kept, ...(isMain ? personal : [])].map(({ key }) => key);
    // Written out, as an included file may say otherwise.
    for (const key of new Set(keys.filter((each) => REQUIRED_SETTING.test(each))))
      await edit("--replace-all", key, "false");
  }
}

/** The person's own settings travel as they are, and only a repository's go before them. */
async function readPersonalFilters(): Promise<DriverSetting[]> {
  const paths = PERSONAL_FILES.map((name) => join(homedir(), name));
  const others = paths.filter((path) => isFile(path) && /\[filter "(?!lfs"\])/i.test(readFileSync(path, "latin1")));
  return (await Promise.all(others.map((path) => readSettings(path)))).flat();
}

interface DriverSetting {
  /** With its kind, as in "filter.lfs". */
  driver: string;
  key: string;
  value: string;
}

/** What a copy itself says of drivers, and all that holds with the files that its original includes. */
async function readDrivers(source: string, copy: string) {
  // A link leads to the original.
  const text = findEntry(copy)?.isFile() ? readFileSync(copy, "latin1") : "";
  // Few have any, and git takes a start for the question.
  const own = /\[(?:diff|filter|merge)[\s.]/i.test(text) ? await readSettings(copy) : [];
  return { all: /\[include/i.test(text) ? await readSettings(source, "--includes") : own, copy, own };
}

async function readSettings(path: string, ...options: string[]): Promise<DriverSetting[]> {
  const query = ["config", "--file", path, ...options, "-z", "--get-regexp", DRIVER_SETTINGS];
  // In a submodule's git directory, git fails once its folder is deleted.
  const answer = (await runGit("/", query).catch(ignoreExit(NOT_FOUND))) ?? "";
  return answer.split("\0").flatMap((setting) => {
    const [key = "", ...lines] = setting.split("\n");
    // By a name that isn't Unicode git wouldn't find it again.
    return key && !key.includes("\ufffd")
      ? { driver: key.slice(0, key.lastIndexOf(".")), key, value: lines.join("\n") }
      : [];
  });
}

function needsThisComputer({ driver, key, value }: DriverSetting): boolean {
  if (ENCRYPTION_DRIVER.test(driver)) return true;
  if (!PROGRAM_SETTING.test(key)) return false;
  if (OWN_PROGRAM.test(value)) return true;
  // Further on may stand a common program's script, and also a mere pattern, as in `sed '/password/d'`.
  const words = [...value.split(/["']/), ...value.split(/[\s"'`;&|()=]+/)];
  return words.some((word) => {
    const path = word.replace(/^(?:~|\$HOME|\$\{HOME\})(?=\/)/, homedir());
    return isAbsolute(path) && !COMMON_PROGRAM.test(path) && isFile(path);
  });
}
