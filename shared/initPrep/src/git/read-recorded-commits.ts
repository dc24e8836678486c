import { join } from "node:path";
import { findEntry } from "./find-entry.ts";
import { inspectGit } from "./inspection-git.ts";
import { readIndexFacts } from "./read-index-facts.ts";
import { ignoreExit, MAX_LIST_BYTES } from "./run-command.ts";
import { TRAVELLING_REFERENCES } from "./travelling-references.ts";

/** A path's whole history takes many seconds in a very big repository. */
const TIMEOUT_MS = 2 * 60 * 60_000;

/** The submodules' commits for which the repository around them asks, or has ever asked. */
export interface RecordedCommits {
  /** By its branches and the like. */
  byNames: ReadonlySet<string>;
  /** By what is staged, or by other commits that travel. */
  byOthers: ReadonlySet<string>;
}

interface RecordingFolder {
  folder: string;
  /** Those of its commits that travel beside its branches. */
  others?: readonly string[];
  /** Whether what is staged there travels, too. */
  takesIndex?: boolean;
}

/** Looks into all that travels of a folder's history, once somebody asks. Lives as long as one bundle is made. */
export function createRecordedCommits(source: RecordingFolder): () => Promise<RecordedCommits> {
  let commits: Promise<RecordedCommits> | undefined;
  return () => {
    commits ??= readRecordedCommits(source);
    return commits;
  };
}

async function readRecordedCommits({ folder, others = [], takesIndex = false }: RecordingFolder) {
  const names = [...TRAVELLING_REFERENCES, "HEAD"];
  // Nobody updates the submodules of one that isn't checked out.
  const paths = findEntry(join(folder, ".git")) ? await listPlaces() : [];
  if (paths.length === 0) return { byNames: new Set<string>(), byOthers: new Set<string>() };
  const staged = takesIndex ? await ask(["ls-files", "--cached", "--stage", ...describePlaces(paths)]) : "";
  // What a merge takes from one side stands in an earlier commit. Told again for each merge, it is too much in old projects.
  // And without the last option, "ignore = all" in .gitmodules hides submodules.
  const asIds = ["-c", "--raw", "--no-abbrev", "--ignore-submodules=none"];
  const changed = others.length > 0 ? await readChanges([...others, "--not", ...names], asIds, paths) : "";
  const committed = await readChanges(names, asIds, paths);
  // A merge's own mode and id stand behind those of all its parents.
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
    // A new branch has no commit yet.
    const commits = await ask(["rev-list", "--full-history", "--ignore-missing", ...starts, ...describePlaces(paths)]);
    const compare = ["diff-tree", "--stdin", "--root", "-r", "--no-commit-id", ...format];
    return ask([...compare, ...describePlaces(paths)], [commits]);
  }

  /** A partial clone may lack what tells one of the answers. */
  async function ask(args: readonly string[], input: readonly string[] = []): Promise<string> {
    const options = { input: `${input.join("\n")}\n`, maxBuffer: MAX_LIST_BYTES, timeoutMs: TIMEOUT_MS };
    return (await inspectGit(folder, args, options).catch(ignoreExit(128))) ?? "";
  }
}

function describePlaces(paths: readonly string[]): string[] {
  return ["--", ...paths.map((path) => `:(top,literal)${path}`)];
}
