import type { InProgressLocalSetup } from "@orvane/init-prep/selection/in-progress-setups";
import type {
  AcceptedProject,
  DesktopProjectValidationResult,
} from "@orvane/init-prep/selection/validate-project-directory";
import type { Problem } from "../problem-panel.ts";

/** Suggests two ways, as the client doesn't tell whether the folder lies in a repository, where `git init` is wrong. */
const WAYS_TO_A_REPOSITORY =
  "Is it part of a repository? Then choose the repository's folder. A new project becomes one with: git init";

/** Whether the project's setup was begun on this computer, and can go on. */
export function hasBegun({ localPrep, registryConflict, resumeDecision }: AcceptedProject): boolean {
  const hasMachine = registryConflict.kind === "project_complete" || resumeDecision.kind === "open_forgebay";
  return localPrep.exists && !hasMachine && resumeDecision.kind !== "blocked_by_live_lock";
}

/** Why no machine can be made of a folder now. Null if one can. */
export function findObstacle(
  result: DesktopProjectValidationResult,
  begun: readonly Pick<InProgressLocalSetup, "repo">[],
): Problem | null {
  if (!result.ok) {
    const { action, code, details, message } = result.error;
    const detail = code === "no_supported_repos" ? WAYS_TO_A_REPOSITORY : details.reason;
    return {
      message,
      ...(action !== message && { action }),
      ...(typeof detail === "string" && { detail }),
      isAboutName: result.aliasValidation?.ok === false,
    };
  }
  const { localLocks, project, registryConflict, repo, resumeDecision } = result;
  if (resumeDecision.kind === "blocked_by_live_lock") {
    const lock = localLocks.records.find(({ status }) => status === "live");
    return { message: "Another program works on this project.", detail: lock?.holder };
  }
  switch (registryConflict.kind) {
    case "project_complete":
      return {
        message: "This project has a machine already.",
        ...(project.projectRootIsGitRepo && {
          detail: `To bring your new commits there, type in its Terminal: !git pull --no-rebase "${project.projectRoot}"`,
        }),
        machine: registryConflict.alias,
      };
    case "project_incomplete":
      return { message: "A machine for this project is on its way already.", machine: registryConflict.alias };
    case "alias_conflict":
      return askForOtherName(`Another machine is called ${registryConflict.alias}.`);
  }
  if (!["start_new", "start_over_after_destroy"].includes(resumeDecision.kind)) {
    return { message: "This project is being set up already.", action: "Go on where it was begun." };
  }
  // The service checks only the names of uploaded projects. This checks those that were begun here.
  const isTaken = begun.some((other) => other.repo.alias === repo.alias && other.repo.projectId !== repo.projectId);
  return isTaken ? askForOtherName(`Another project on its way is called ${repo.alias}.`) : null;
}

function askForOtherName(message: string): Problem {
  return { message, action: "Choose another name.", isAboutName: true };
}
