import { lstat, realpath } from "node:fs/promises";
import { relative } from "node:path";
import { readGit } from "../git/inspection-git.ts";
import { mapInParallel } from "../project/map-in-parallel.ts";
import { holdsSignIns } from "../project/personal-places.ts";
import type { DesktopProjectLayout } from "../project/project-layout.ts";
import { groupByWorkingFolder } from "./find-owning-repo.ts";
import { resolveEnvFileArtifactSource } from "./setup-artifact-source.ts";
import type { SetupPlan } from "./setup-plan.ts";

/** Tells people something about a file that they can't see from its path. */
export interface FileNote {
  warning: string;
  /** Whether the person's own keys or passwords lie there. They stay here unless they are chosen. */
  isPersonal?: boolean;
}

/** Keyed by the paths of the plan's files. */
export type FileNotes = ReadonlyMap<string, FileNote>;

const PERSONAL = "Your own keys or passwords lie there. It travels only if you choose it.";
const COMMITTED = "What Git has of it travels with the history, also when you leave it out.";

export async function readFileNotes({
  homeDir,
  projectLayout,
  setupPlan: { envFiles, externalConfigs, extraArtifacts, secretFiles },
}: {
  homeDir?: string;
  projectLayout: DesktopProjectLayout;
  setupPlan: SetupPlan;
}): Promise<FileNotes> {
  const files = [...envFiles, ...secretFiles, ...externalConfigs, ...extraArtifacts].flatMap(({ path }) => {
    const source = resolveEnvFileArtifactSource({ entryPath: path, homeDir, projectLayout });
    return source ? { path, ...source } : [];
  });
  // Files that the person has added need no warning about keys. Those that a scan has named do: prompt injection in a
  // project can get it to name any file.
  const added = new Set(envFiles.filter(({ source }) => source === "user").map(({ path }) => path));
  const notes = new Map<string, FileNote>();
  for (const { path, scope, sourcePath } of files) {
    const entry = await lstat(sourcePath).catch(() => null);
    const target = await realpath(sourcePath).catch(() => null);
    if (!target || (scope === "repo" && !entry?.isSymbolicLink())) continue;
    const isPersonal = await holdsSignIns(target, homeDir);
    if (entry?.isSymbolicLink()) notes.set(path, { warning: `A link: ${target} travels in its place.`, isPersonal });
    else if (isPersonal && !added.has(path)) notes.set(path, { warning: PERSONAL, isPersonal });
  }
  const inProject = files.filter(({ scope }) => scope === "repo");
  await mapInParallel(await groupByWorkingFolder(projectLayout, inProject), async ([owner, owned]) => {
    // Skips folders whose history stays here: their committed files can still be left out.
    if (!owner || owner.kind === "plain") return;
    const { folder } = owner;
    const toPath = ({ sourcePath }: { sourcePath: string }) => relative(folder, sourcePath);
    const query = ["ls-tree", "--name-only", "-z", "HEAD", "--", ...owned.map(toPath).filter(Boolean)];
    // Ignores failures: git fails where nothing is committed yet, and a missing note must not prevent the review.
    const committed = (await readGit(folder, query).catch(() => null))?.split("\0") ?? [];
    for (const file of owned) {
      if (!committed.includes(toPath(file))) continue;
      // Keeps `isPersonal`: if git no longer tracks a committed link, the link's target travels.
      notes.set(file.path, { ...notes.get(file.path), warning: COMMITTED });
    }
  });
  return notes;
}
