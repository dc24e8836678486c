import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { basename, isAbsolute, join } from "node:path";
import { findEntry } from "./find-entry.ts";
import { isFile } from "./is-file.ts";
import { ignoreExit, runGit } from "./run-command.ts";

/** The exit code of `git config` if no setting matches. */
const NOT_FOUND = 1;

const PERSONAL_FILES = [".gitconfig", ".config/git/config"];

const DRIVER_SETTINGS = "^(diff|filter|merge)\\..*\\.";
const PROGRAM_SETTING = /\.(?:clean|command|driver|process|smudge|textconv)$/;
/**
 * The settings that make git fail if a filter's program is missing. Excludes that of Git LFS: if git went on without
 * the program, large files would get into the history.
 */
const REQUIRED_SETTING = /^filter\.(?!lfs\.).*\.required$/s;

/** The drivers of git-crypt and similar tools, whose key stays on this computer. A fresh clone lacks them, too. */
const ENCRYPTION_DRIVER = /crypt/i;

/** Programs that machines have, too. */
const COMMON_PROGRAM = /^\/(?:usr\/)?bin\//;
const OWN_PROGRAM = /^\s*(?:\w+=\S*\s+)*["']?(?:~|\$\{?HOME\b|\/(?!(?:usr\/)?bin\/))/;

/**
 * Removes from copied settings the drivers whose programs exist only on this computer: on a machine, git would fail at
 * each of their files. Other drivers stay, as some keep secrets out of commits. A machine may lack their programs, too,
 * so git is allowed to go on without them.
 */
export async function adaptDrivers(copyRoot: string, ...sources: readonly string[]): Promise<void> {
  const [personal, ...files] = await Promise.all([
    readPersonalFilters(),
    ...sources.map((source) => readDrivers(source, join(copyRoot, basename(source)))),
  ]);
  // Drivers are removed as a whole: git can't merge with one that has only a name left.
  const stayHere = new Set(files.flatMap(({ all }) => all.filter(needsThisComputer).map(({ driver }) => driver)));
  for (const { all, copy, own } of files) {
    const edit = (...args: string[]) => runGit("/", ["config", "--file", copy, ...args]);
    const removed = own.filter(({ driver }) => stayHere.has(driver));
    // Key by key, since git wouldn't find the section of a driver that is written as "[Filter …]".
    for (const key of new Set(removed.map(({ key }) => key))) await edit("--unset-all", key);
    const kept = all.filter(({ driver }) => !removed.some((setting) => setting.driver === driver));
    const isMain = basename(copy) === "config" && findEntry(copy)?.isFile();
    const keys = [...kept, ...(isMain ? personal : [])].map(({ key }) => key);
    // Set explicitly, as an included file may say otherwise.
    for (const key of new Set(keys.filter((each) => REQUIRED_SETTING.test(each))))
      await edit("--replace-all", key, "false");
  }
}

/** Reads the filters in the person's own settings. Those travel unchanged; the repository's settings override them. */
async function readPersonalFilters(): Promise<DriverSetting[]> {
  const paths = PERSONAL_FILES.map((name) => join(homedir(), name));
  const others = paths.filter((path) => isFile(path) && /\[filter "(?!lfs"\])/i.test(readFileSync(path, "latin1")));
  return (await Promise.all(others.map((path) => readSettings(path)))).flat();
}

interface DriverSetting {
  /** The driver's kind and name, as in "filter.lfs". */
  driver: string;
  key: string;
  value: string;
}

/** `own` are the driver settings in the copy itself; `all` also has those in files that the original includes. */
async function readDrivers(source: string, copy: string) {
  // If the copy is a link, it leads to the original, which mustn't be edited.
  const text = findEntry(copy)?.isFile() ? readFileSync(copy, "latin1") : "";
  // Avoids starting git: few settings have any drivers.
  const own = /\[(?:diff|filter|merge)[\s.]/i.test(text) ? await readSettings(copy) : [];
  return { all: /\[include/i.test(text) ? await readSettings(source, "--includes") : own, copy, own };
}

async function readSettings(path: string, ...options: string[]): Promise<DriverSetting[]> {
  const query = ["config", "--file", path, ...options, "-z", "--get-regexp", DRIVER_SETTINGS];
  // Runs in "/": in a submodule's git directory, git fails once the submodule's folder is deleted.
  const answer = (await runGit("/", query).catch(ignoreExit(NOT_FOUND))) ?? "";
  return answer.split("\0").flatMap((setting) => {
    const [key = "", ...lines] = setting.split("\n");
    // Skips keys that aren't Unicode: git wouldn't find them again.
    return key && !key.includes("\ufffd")
      ? { driver: key.slice(0, key.lastIndexOf(".")), key, value: lines.join("\n") }
      : [];
  });
}

function needsThisComputer({ driver, key, value }: DriverSetting): boolean {
  if (ENCRYPTION_DRIVER.test(driver)) return true;
  if (!PROGRAM_SETTING.test(key)) return false;
  if (OWN_PROGRAM.test(value)) return true;
  // Looks for a script of this computer among the arguments. Some only look like a path: `sed '/password/d'`.
  const words = [...value.split(/["']/), ...value.split(/[\s"'`;&|()=]+/)];
  return words.some((word) => {
    const path = word.replace(/^(?:~|\$HOME|\$\{HOME\})(?=\/)/, homedir());
    return isAbsolute(path) && !COMMON_PROGRAM.test(path) && isFile(path);
  });
}
