import { stat } from "node:fs/promises";
import { join } from "node:path";
import { DESKTOP_INIT_DIRTY_PAYLOAD_VERSION } from "@orvane/forgebay-core/init-contract/bundle";
import {
  DESKTOP_INIT_UNTRACKED_TREE_VERSION,
  type DesktopInitAgentWorktreeSelection,
  resolveDesktopInitAgentWorktreeSelectionDisposition,
} from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import { ensurePrivateFolder, writeJsonFile } from "@orvane/forgebay-core/private-file";
import { runTogether } from "@orvane/forgebay-core/run-together";
import type { DirtyWorktreeState } from "../git/path-preview.ts";
import type { ChosenWork, WorkDecisions } from "../local-work/choose-work.ts";
import { sumUpLocalWork } from "../local-work/dirty-worktree.ts";
import { type FolderWork, listChangedFiles } from "../local-work/local-work.ts";
import { isRepoInitArtifactPath } from "../local-work/untracked-defaults.ts";
import { copyUntrackedFiles } from "./copy-untracked-files.ts";
import type { RepoPayload } from "./repo-payload.ts";
import { writePatches } from "./write-patches.ts";

/** Tells a machine which of a repository's uncommitted changes are in the bundle. */
export interface DirtyPayloadManifest extends DirtyWorktreeState {
  version: typeof DESKTOP_INIT_DIRTY_PAYLOAD_VERSION;
  agentWorktreeSelection: DesktopInitAgentWorktreeSelection;
  includeUntrackedArchives: boolean;
  /** Paths of the whole project, relative to its root. */
  untrackedExcludedPaths: readonly string[];
}

/**
 * Stages what isn't committed: patches on top of `headCommit`, and untracked files. With patches, marks all tracked
 * files as taken, so that no later payload copies them.
 */
export async function writeDirtyPayloads({
  chosen,
  copyLocalChanges,
  headCommit,
  includeUntrackedArchives,
  repo,
  untrackedExclusionMatcher,
  work,
}: WorkDecisions & {
  chosen: ChosenWork;
  /** Null in a repository without commits. */
  headCommit: string | null;
  repo: RepoPayload;
  work: readonly FolderWork[];
}): Promise<void> {
  const { displayPrefix, ownership, payloadRoot, repoRoot, totals } = repo;
  const dirtyRoot = await ensurePrivateFolder(join(payloadRoot, "dirty"));
  const onLateChange = (path: string) => void totals.leftHere.late.push(displayPrefix + path);
  await runTogether(
    async () => {
      if (copyLocalChanges) await stagePatches();
    },
    async () => {
      if (includeUntrackedArchives) await stageUntrackedFiles();
    },
  );
  const untrackedExcludedPaths = untrackedExclusionMatcher?.excludedPaths ?? [];
  await writeJsonFile(join(dirtyRoot, "manifest.json"), {
    version: DESKTOP_INIT_DIRTY_PAYLOAD_VERSION,
    agentWorktreeSelection: resolveDesktopInitAgentWorktreeSelectionDisposition({
      exclusions: { version: DESKTOP_INIT_UNTRACKED_TREE_VERSION, excludedPaths: [...untrackedExcludedPaths] },
      repoDisplayPathPrefix: displayPrefix,
    }),
    includeUntrackedArchives,
    untrackedExcludedPaths,
    ...sumUpLocalWork(new Map([[".", work]]), copyLocalChanges),
  } satisfies DirtyPayloadManifest);

  async function stagePatches(): Promise<void> {
    const onTrackedPath = (path: string) => {
      // Doesn't mark files as taken in a repository without commits: there, they don't travel with the history.
      if (headCommit && !isRepoInitArtifactPath(path)) ownership.add(path);
    };
    await writePatches({ chosen, dirtyRoot, headCommit, onLateChange, onTrackedPath, repoRoot });
    for (const [name, label] of [
      ["staged.patch", "Staged changes patch"],
      ["unstaged.patch", "Unstaged changes patch"],
    ] as const) {
      const { size: sizeBytes } = await stat(join(dirtyRoot, name));
      totals.dirtyChangesBytes += sizeBytes;
      totals.dirtyInventoryAccumulator.addInventoryFile({
        kind: "patch",
        label,
        path: displayPrefix + name,
        sizeBytes,
      });
    }
  }

  async function stageUntrackedFiles(): Promise<void> {
    const sizeBytes = await copyUntrackedFiles({
      chosen,
      destinationRoot: join(dirtyRoot, "untracked-files"),
      folders: work,
      inventoryAccumulator: totals.untrackedInventoryAccumulator,
      repo,
      untrackedExclusionMatcher,
    });
    totals.untrackedArchiveBytes += sizeBytes;
    // Reports submodules' changes that came too late for the review. `writePatches` reports the repository's own.
    for (const folder of copyLocalChanges ? work.filter(({ kind }) => kind === "submodule") : []) {
      const { changed } = await listChangedFiles(folder);
      for (const path of changed) if (!chosen.has(folder.prefix + path)) onLateChange(folder.prefix + path);
    }
  }
}
