import { rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFailed, test, vi } from "vitest";
import { rebuildProject } from "./rebuild-project.ts";
import {
  bringsHistory,
  doStashesStay,
  findOuterFolder,
  predictFile,
  type SentProject,
} from "./testing/predict-file.ts";
import { createRandomProject } from "./testing/random-project.ts";
import { listPaths, readBlobs, readFiles, readWorkingFolders } from "./testing/read-work.ts";
import { sendProject } from "./testing/send-project.ts";

test.each(listSeeds(process.env.SEEDS ?? "1-12"))("what the pages show is what travels: project %i", async (seed) => {
  vi.stubEnv("GIT_CONFIG_GLOBAL", "/dev/null");
  const project = createRandomProject(seed);
  onTestFailed(() => console.log(project.steps.join("\n")));
  const { homeDir, projectRoot, workRoot } = project;
  const shown = await sendProject(project);
  const sent = { files: readFiles(projectRoot), folders: readWorkingFolders(projectRoot), shown };
  // A machine has only the bundle, and not the original files.
  rmSync(workRoot, { recursive: true });
  const rebuilt = join(homeDir, "machine/app");
  await rebuildProject({
    bundleRoot: shown.bundleRoot,
    homeDir: dirname(rebuilt),
    projectRoot: rebuilt,
    startServer: () => Promise.reject(new Error("There are no databases.")),
  });
  expect(findFaults(sent, rebuilt)).toEqual([]);
});

/** Reads a range such as "13-300", or a single seed. */
function listSeeds(range: string): number[] {
  const [first = 0, last = first] = range.split("-").map(Number);
  return Array.from({ length: last - first + 1 }, (_, index) => first + index);
}

/** Compares each file. Also searches the bundle and the machine's git objects for contents that have to stay here. */
function findFaults(sent: SentProject, rebuilt: string): string[] {
  const { files, folders, shown } = sent;
  const arrived = readFiles(rebuilt);
  const faults: string[] = [];
  const mayArrive: string[] = [];
  for (const path of new Set([...files.keys(), ...arrived.keys(), ...shown.changes])) {
    const expected = predictFile(path, sent);
    if (!expected) {
      mayArrive.push(files.get(path) ?? "");
      continue;
    }
    const [wanted, found, here] = [expected.content, arrived.get(path) ?? null, files.get(path) ?? null];
    if (found !== wanted) faults.push(`${path}, ${expected.reason}: ${JSON.stringify({ wanted, found, here })}`);
    mayArrive.push(wanted ?? "", expected.staged ?? "");
  }

  const contents = listGitDirs(rebuilt).flatMap((gitDir) => [...readBlobs(gitDir).values()]);
  const words = new Set(contents.flatMap(findWords));
  const expectWords = (what: string, wanted: readonly string[]) => {
    const missing = wanted.filter((content) => findWords(content).some((word) => !words.has(word)));
    faults.push(...missing.map((content) => `Missing ${what}: ${content}`));
    mayArrive.push(...wanted);
  };
  const stayHere: string[] = [];
  const holdNew: string[] = [];
  for (const folder of folders.filter((each) => bringsHistory(each, sent))) {
    const { areNewStashed, committed, prefix, recorded, stashed } = folder;
    const outer = findOuterFolder(folder, folders);
    expectWords("history", committed);
    expectWords("commit that the project asks for", recorded.committed);
    const asked = [
      // Without what a submodule has staged: there are no patches for submodules.
      ...(shown.takesChanges && !outer?.isSubmodule ? recorded.staged : []),
      ...(outer && !doStashesStay(outer, shown) ? recorded.stashed : []),
    ];
    if (!doStashesStay({ ...folder, stashed: asked }, shown)) expectWords("commit that is staged or stashed", asked);
    const holdsLeftOut = doStashesStay(folder, shown);
    const name = prefix.slice(0, -1) || "app";
    if (holdsLeftOut) stayHere.push(name);
    else expectWords("stash", stashed);
    if (areNewStashed && !holdsLeftOut) holdNew.push(name);
  }
  const expectNotice = (title: string, place: RegExp, wanted: readonly string[]) => {
    const message = shown.warnings.find((each) => each.title === title)?.message ?? "";
    const [, names, others = 0] = place.exec(message) ?? [];
    const named = names?.split(", ") ?? [];
    if (named.length + Number(others) !== wanted.length || !named.every((name) => wanted.includes(name)))
      faults.push(`"${title}" has to name ${wanted}: ${message}`);
  };
  expectNotice("Stashes stay here", /, in (.*?)(?: and (\d+) more)?\. With/, stayHere);
  expectNotice("Stashes hold new files", / of (.*?)(?: and (\d+) more)?\. They/, holdNew);
  const known = new Set(mayArrive.flatMap(findWords));
  const leaked = [...contents, ...readFiles(shown.bundleRoot).values()].filter((content) =>
    findWords(content).some((word) => !known.has(word)),
  );
  return [...faults, ...leaked.map((content) => `Travelled unseen: ${content}`)];
}

/** Finds the unique words in a content. Each file of a random project has one. */
function findWords(content: string): string[] {
  return content.match(/tok\d+x/g) ?? [];
}

function listGitDirs(root: string): string[] {
  const paths = new Set(listPaths(root));
  return [...paths]
    .filter((path) => paths.has(`${path}objects/`) && paths.has(`${path}HEAD`))
    .map((path) => join(root, path));
}
