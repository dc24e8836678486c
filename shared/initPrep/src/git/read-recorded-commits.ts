import { join } from "node:path";
import { findEntry } from "./find-entry.ts";
import { inspectGit } from "./inspection-git.ts";
import { readIndexFacts } from "./read-index-facts.ts";
import { ignoreExit, MAX_LIST_BYTES } from "./run-command.ts";
import { TRAVELLING_REFERENCES } from "./travelling-references.ts";

/** Generous: git needs many seconds to search a very big repository's whole history for a path. */
const TIMEOUT_MS = 2 * 60 * 60_000;

/** The submodules' commits that the repository around them records, or has ever recorded. */
export interface RecordedCommits {
  /** Recorded in the history of its branches, tags and other references. */
  byNames: ReadonlySet<string>;
  /** Recorded by what is staged, or by other commits that travel. */
  byOthers: ReadonlySet<string>;
}

interface RecordingFolder {
  folder: string;
  /** The commits that travel beside its branches, such as stashes. */
  others?: readonly string[];
  /** Whether the folder's staged changes travel, too. */
  takesIndex?: boolean;
}

/** The returned function reads the recorded commits once, at its first call. Make a new one for each bundle. */
export function createRecordedCommits(source: RecordingFolder): () => Promise<RecordedCommits> {
  let commits: Promise<RecordedCommits> | undefined;
  return () => {
    commits ??= readRecordedCommits(source);
    return commits;
  };
}

async function readRecordedCommits({ folder, others = [], takesIndex = false }: RecordingFolder) {
  const names = [...TRAVELLING_REFERENCES, "HEAD"];
  // If the folder isn't checked out, nobody updates its submodules, so the recorded commits aren't needed.
  const paths = findEntry(join(folder, ".git")) ? await listPlaces() : [];
  if (paths.length === 0) return { byNames: new Set<string>(), byOthers: new Set<string>() };
  const staged = takesIndex ? await ask(["ls-files", "--cached", "--stage", ...describePlaces(paths)]) : "";
  // "-c" omits what a merge takes from one side. An earlier commit has that already, and repeating it for each merge
  // would be too much output in old projects. Without the last option, "ignore = all" in .gitmodules hides submodules.
  const asIds = ["-c", "--raw", "--no-abbrev", "--ignore-submodules=none"];
  const changed = others.length > 0 ? await readChanges([...others, "--not", ...names], asIds, paths) : "";
  const committed = await readChanges(names, asIds, paths);
  // A merge's own mode and id come after those of all its parents.
  const find = (text: string) => new Set(text.match(/(?<=^(?::.* 160000 (?:\w{40,} )+|160000 ))\w+(?= \w+\t)/gm));
  return { byNames: find(committed), byOthers: find(`${staged}\n${changed}`) };

  /** Where submodules lie, or have ever lain. */
  async function listPlaces(): Promise<string[]> {
    const { submodules } = await readIndexFacts(folder);
    const asText = ["-m", "-p", "--text", "--no-ext-diff", "--no-textconv"];
    const settings = await readChanges([...names, ...others], asText, [".gitmodules"]);
    const lines = settings.match(/(?<=^\+)\s*path\s*=.*$/gim);
    const former = lines && (await ask(["config", "--file", "-", "-z", "--get-all", "x.path"], ["[x]", ...lines]));
    return [...new Set([...submodules, ...(former?.split("\0").filter(Boolean) ?? [])])];
  }

  async function readChanges(
    starts: readonly string[],
    format: readonly string[],
    paths: readonly string[],
  ): Promise<string> {
    // With "--ignore-missing", since a new branch has no commit yet.
    const commits = await ask(["rev-list", "--full-history", "--ignore-missing", ...starts, ...describePlaces(paths)]);
    const compare = ["diff-tree", "--stdin", "--root", "-r", "--no-commit-id", ...format];
    return ask([...compare, ...describePlaces(paths)], [commits]);
  }

  /** Gives an empty text if a partial clone lacks what git needs for the answer. */
  async function ask(args: readonly string[], input: readonly string[] = []): Promise<string> {
    const options = { input: `${input.join("\n")}\n`, maxBuffer: MAX_LIST_BYTES, timeoutMs: TIMEOUT_MS };
    return (await inspectGit(folder, args, options).catch(ignoreExit(128))) ?? "";
  }
}

function describePlaces(paths: readonly string[]): string[] {
  return ["--", ...paths.map((path) => `:(top,literal)${path}`)];
}
