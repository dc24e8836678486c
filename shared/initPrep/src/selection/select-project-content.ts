import { exists } from "@orvane/forgebay-core/copy-if-missing";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { isTextList } from "@orvane/forgebay-core/read-value";
import {
  assertReposReadable,
  discoverProjectRepos,
  type ProjectRepoDiscovery,
} from "../project/discover-project-repos.ts";
import type { PersonalPlaces } from "../project/personal-places.ts";
import { type ProjectRepoInventory, readProjectRepoInventory } from "../project/project-repo-inventory.ts";
import {
  applyProjectRepoSelection,
  normalizeProjectRepoRelPathSelection,
  resolveSelectedProjectRepoRelPaths,
} from "../project/project-repo-selection.ts";
import {
  discoverDesktopProjectRootEntries,
  type ProjectRootEntry,
  resolveDesktopProjectRootEntrySelection,
} from "../project/project-root-entries.ts";
import { DesktopProjectSelectionValidationError } from "./project-selection-error.ts";

export interface ProjectContent {
  /** Every repository of the folder. */
  available: ProjectRepoDiscovery;
  /** The chosen repositories. */
  selected: ProjectRepoDiscovery;
  inventory: ProjectRepoInventory | null;
  rootEntries: ProjectRootEntry[];
  selectedRootEntryRelPaths: string[];
}

/** Finds what a folder offers and applies the person's choice. Throws if the choice is invalid. Writes nothing. */
export async function selectProjectContent({
  known: earlier,
  places,
  projectRoot,
  selectedProjectRootEntryRelPaths,
  selectedRepoRelPaths,
}: {
  /** What an earlier look found. */
  known: Pick<ProjectContent, "available" | "inventory"> | null;
  places: PersonalPlaces;
  projectRoot: string;
  selectedProjectRootEntryRelPaths: unknown;
  selectedRepoRelPaths: unknown;
}): Promise<ProjectContent> {
  const known = earlier && (await isUpToDate(earlier.available)) ? earlier : null;
  const available = known?.available ?? (await discoverProjectRepos(projectRoot, places));
  const { projectRootIsGitRepo } = available;
  const inventory = known ? known.inventory : projectRootIsGitRepo ? null : await readProjectRepoInventory(projectRoot);

  const rootEntries = await discoverDesktopProjectRootEntries({ discovery: available, places });
  const selectedRootEntryRelPaths = refuseIfFailing(
    () =>
      resolveDesktopProjectRootEntrySelection({
        availableEntries: rootEntries,
        selectedRelPaths: selectedProjectRootEntryRelPaths,
        persistedSelectedRelPaths: inventory?.selectedProjectRootEntryRelPaths,
      }),
    {
      action: "Choose files and folders from the current project root.",
      code: "selected_project_root_entries_invalid",
      message: "The selected project root file list is no longer current.",
    },
  );

  const selected = selectRepos({ available, inventory, selectedRepoRelPaths });
  if (!projectRootIsGitRepo && selected.repos.length === 0) {
    if (available.repos.length === 0) assertReposReadable(available);
    throw new DesktopProjectSelectionValidationError({
      ...(available.repos.length > 0 ? NO_SELECTED_REPOS : NO_SUPPORTED_REPOS),
      details: { selectedPath: projectRoot },
    });
  }
  return { available, selected, inventory, rootEntries, selectedRootEntryRelPaths };
}

/** False if a repository has been deleted or moved since, or if git couldn't use one, which may be repaired by now. */
async function isUpToDate({ repos, skippedRepos }: ProjectRepoDiscovery): Promise<boolean> {
  if (skippedRepos.some(({ reason }) => reason === "unreadable")) return false;
  return !(await Promise.all(repos.map(({ absolutePath }) => exists(absolutePath)))).includes(false);
}

const NO_SELECTED_REPOS = {
  action: "Select at least one repo to include.",
  code: "no_selected_repos",
  message: "No project repos are selected.",
};
const NO_SUPPORTED_REPOS = {
  action: "Choose a Git repo root or a folder with direct child repos.",
  code: "no_supported_repos",
  message: "The selected project folder does not contain a supported Git repo.",
};

function selectRepos({
  available,
  inventory,
  selectedRepoRelPaths,
}: Pick<ProjectContent, "available" | "inventory"> & { selectedRepoRelPaths: unknown }): ProjectRepoDiscovery {
  const action = "Choose repos from the current project folder.";
  const invalid = {
    action,
    code: "selected_repo_paths_invalid",
    message: "The selected project repo list is invalid.",
  };
  const isChosen = selectedRepoRelPaths !== null && selectedRepoRelPaths !== undefined;
  if (isChosen && !isTextList(selectedRepoRelPaths)) throw new DesktopProjectSelectionValidationError(invalid);
  const chosen = isChosen
    ? refuseIfFailing(() => normalizeProjectRepoRelPathSelection(selectedRepoRelPaths), invalid)
    : null;
  if (chosen) assertReposReadable(available, chosen);
  return refuseIfFailing(
    () =>
      applyProjectRepoSelection({
        discovery: available,
        ...resolveSelectedProjectRepoRelPaths({
          discovery: available,
          existingInventory: inventory,
          selectedRepoRelPaths: chosen,
        }),
      }),
    { action, code: "selected_repo_missing", message: "The selected project repo list is no longer current." },
  );
}

function refuseIfFailing<Result>(
  step: () => Result,
  refusal: { action: string; code: string; message: string },
): Result {
  try {
    return step();
  } catch (error) {
    throw new DesktopProjectSelectionValidationError({ ...refusal, details: { reason: errorMessage(error) } });
  }
}
