import { basename, dirname } from "node:path";
import type { LocalPrepWarning } from "@orvane/init-prep/local-work/left-here";
import type { UntrackedTreeNode } from "@orvane/init-prep/local-work/untracked-tree-node";
import { createDesktopLocalPrepService } from "@orvane/init-prep/operations/create-local-prep-service";
import type { SetupReviewState } from "@orvane/init-prep/plan/setup-review-state";
import { createDesktopProjectSelectionService } from "@orvane/init-prep/selection/create-desktop-project-selection-service";
import type { PreparedBundleRecord } from "@orvane/init-prep/state/prepared-bundle";
import { createTestInitJobService } from "@orvane/init-prep/testing/create-test-init-job-service";
import { createTestScans } from "@orvane/init-prep/testing/create-test-scans";
import { buildApproval, keyOf } from "../../page/project-setup/approval.ts";
import { excludeFiles, toChoicePath } from "../../page/project-setup/file-choices.ts";
import type { RandomProject } from "./random-project.ts";
import { readFiles } from "./read-work.ts";

/** What the pages would show of a project, and what was ticked. Paths are relative to the project's folder. */
export interface ShownProject {
  bundleRoot: string;
  takesChanges: boolean;
  /** Each ends with "/", except "" for the project's own folder. */
  repoPrefixes: readonly string[];
  rootEntries: readonly string[];
  changes: ReadonlySet<string>;
  /** The review's files, and whether they are ticked. */
  reviewed: ReadonlyMap<string, boolean>;
  /** New and hidden files. If a folder's files aren't shown, the folder itself is listed, with "/" at its end. */
  tree: ReadonlySet<string>;
  /** Files and folders that aren't ticked in the tree. */
  excluded: ReadonlySet<string>;
  warnings: readonly LocalPrepWarning[];
}

/** Prepares a project's bundle by the calls that the pages would make, with random ticks. */
export async function sendProject({ dice, homeDir, projectRoot, steps }: RandomProject): Promise<ShownProject> {
  const { validateProjectDirectory } = createDesktopProjectSelectionService({ homeDir, pickFiles: async () => [] });
  const choice = await validateProjectDirectory({ selectedPath: projectRoot });
  if (!choice.ok) throw new Error(choice.error.message);
  const { project, repo } = choice;
  const takesChanges = dice.chance(0.75);

  const { answers, ...scans } = createTestScans();
  const files = readFiles(projectRoot);
  // Without links: what they lead to would travel in their place.
  const paths = [...files.keys()].filter((path) => !files.get(path)!.startsWith("link to"));
  const folders = [...new Set(paths.map(dirname))].filter((path) =>
    /^(cache|config|coverage|docs|infra|notes)$/.test(basename(path)),
  );
  const find = (names: RegExp, probability: number) =>
    dice.some(paths, probability).flatMap((path) => (names.test(path) ? { path } : []));
  // Leaves out executable files: environment files arrive as non-executable ones, as people can edit them before they
  // travel.
  const isPlain = ({ path }: { path: string }) => !files.get(path)!.startsWith("runnable");
  const found = { envFiles: find(/\.env[^/]*$/, 0.8).filter(isPlain), secretFiles: find(/\.(pem|yml)$/, 0.1) };
  answers.env_and_secrets = () => found;
  const artifacts = dice.some(folders, 0.2).map((path) => ({ path }));
  answers.extra_artifacts = () => ({ extraArtifacts: artifacts });
  const service = createDesktopLocalPrepService({
    controlPlaneClient: createTestInitJobService(),
    env: { HOME: homeDir, PATH: process.env.PATH, SHELL: "/bin/sh" },
    homeDir,
    ...scans,
  });
  const [first, ...others] = project.selectedRepoRelPaths;
  const selectedRepoRelPaths = [first!, ...dice.some(others, 0.8)];
  const selectedProjectRootEntryRelPaths = dice.some(project.selectedProjectRootEntryRelPaths, 0.9);
  await service.initializeLocalPrep({
    copyLocalChanges: takesChanges,
    repo,
    selectedProjectRootEntryRelPaths,
    selectedRepoRelPaths,
  });
  const { dirtyWorktree, setupReviewState } = await service.runLocalPrepScans({ repo });
  const review = setupReviewState as SetupReviewState;
  const items = review.sections.flatMap((section) => section.items);
  const travels = Object.fromEntries(items.map((item) => [keyOf(item), dice.chance(0.5)]));

  const { defaultExclusions, roots } = await service.enumerateUntrackedFileTree({ repo });
  const nodes = await openFolders(roots);
  const choices: Record<string, boolean> = {};
  const defaults = defaultExclusions.excludedPaths;
  // The page has no boxes for these if changes don't travel.
  if (takesChanges && dice.chance(0.3)) choices[dice.pick(defaults)] = true;
  if (takesChanges && nodes.length > 0 && dice.chance(0.5)) choices[toChoicePath(dice.pick(nodes))] = false;
  const excluded = excludeFiles(defaults, choices);
  const chosen = [...selectedRepoRelPaths, ...selectedProjectRootEntryRelPaths];
  const ticks = {
    ...Object.fromEntries(chosen.map((path) => [path, true])),
    "Take it along": takesChanges,
    ...travels,
    ...choices,
  };
  for (const [name, isTicked] of Object.entries(ticks))
    steps.push(`# ${isTicked ? "[x]" : "[ ]"} ${JSON.stringify(name)}`);

  const prepare = (request: object) => service.prepareBundle({ ...request, repo });
  // Somebody looks at a first bundle, and goes back.
  if (dice.chance(0.15)) await prepare(buildApproval(review, { travels: {}, instructions: "" }));
  const { bundle, latestError, warnings } = await prepare({
    ...buildApproval(review, { travels, instructions: "" }),
    ...(takesChanges
      ? { copyLocalChanges: true, untrackedExclusions: { ...defaultExclusions, excludedPaths: [...excluded] } }
      : { copyLocalChanges: false, copyUntrackedIndependently: true, includeUntrackedArchives: false }),
  });
  if (!bundle) throw new Error(latestError?.message);

  const { stagedPathPreview, unstagedPathPreview } = dirtyWorktree!;
  const reviewed = new Map(items.map((item) => [item.subtitle!, travels[keyOf(item)]!]));
  const shownNodes = nodes.filter(
    ({ kind, path }) => kind === "file" || !nodes.some((each) => each.path.startsWith(`${path}/`)),
  );
  return {
    bundleRoot: (bundle as PreparedBundleRecord).stagingRoot,
    changes: new Set([...stagedPathPreview, ...unstagedPathPreview]),
    repoPrefixes: selectedRepoRelPaths.map((path) => (path === "." ? "" : `${path}/`)),
    reviewed,
    rootEntries: selectedProjectRootEntryRelPaths,
    takesChanges,
    tree: new Set(shownNodes.map(toChoicePath)),
    excluded,
    warnings,
  };

  /** Lists these files and folders and all below them, as the page does once every folder is open. */
  async function openFolders(listed: readonly UntrackedTreeNode[]): Promise<UntrackedTreeNode[]> {
    const all: UntrackedTreeNode[] = [];
    for (const node of listed) {
      const { children } = node.childrenTruncated
        ? await service.enumerateUntrackedTreeChildren({ repo, dirPath: node.path })
        : node;
      all.push(node, ...(await openFolders(children)));
    }
    return all;
  }
}
