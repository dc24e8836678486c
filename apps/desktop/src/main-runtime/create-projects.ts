/*
 * Builds the local preparation service and the project selection service, and puts both on the
 * bridge. Beside them is the cleanup for a destroyed project, which first tries to free the
 * project's ports and then removes its local state, whatever came of the first step. Local work is
 * stopped both at quit and when the account changes.
 */
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { cleanupDestroyedDesktopProjectState } from "@orvane/init-prep/selection/cleanup-destroyed-project";
import { createDesktopProjectSelectionService } from "@orvane/init-prep/selection/create-desktop-project-selection-service";
import { DEFAULT_SELECTED_AGENTS } from "@orvane/init-prep/selection/remote-preflight";
import { createShellPathAdoption } from "@orvane/init-prep/state/create-shell-path-adoption";
import type { DestroyedDesktopProjectCleanupRequest } from "../bridge/contract/forgebay.ts";
import type { PickFiles } from "../foundation/create-file-picker.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import { createLocalPrep, type LocalPrepDeps } from "./create-local-prep.ts";
import type { RuntimePart } from "./runtime-parts.ts";

/**
 * `prepareGit` is left out because `createProjects` makes it itself.
 */
export interface ProjectsDeps extends Omit<LocalPrepDeps, "prepareGit"> {
  forgetProjectPorts(projectFingerprint: string): Promise<void>;
  pickFiles: PickFiles;
}

/**
 * Selects local projects and prepares them for a machine. The client keeps a project's state separately for each
 * account.
 */
export function createProjects(deps: ProjectsDeps) {
  const { homeDir, resolveDesktopAccountScope, controlPlaneClient } = deps.accounts;
  // One instance goes to both services, so selecting a project and preparing it use the same
  // adoption of the shell path.
  const prepareGit = createShellPathAdoption();
  const { describeActiveLocalWork, localPrep, stopLocalWork } = createLocalPrep({ ...deps, prepareGit });
  const projectSelection = createDesktopProjectSelectionService<PlatformWindow>({
    accountScopeProvider: resolveDesktopAccountScope,
    activeLocalWorkProvider: describeActiveLocalWork,
    homeDir,
    pickFiles: deps.pickFiles,
    prepareGit,
    remotePreflight: controlPlaneClient.preflightDesktopInitProject,
    // Asked for at each call, so a changed preference counts the next time. The defaults stand in
    // only when the preference is null or undefined: an empty list is kept, and a failed request
    // rejects.
    selectedAgentsProvider: async () =>
      (await controlPlaneClient.fetchViewerCodingAgentPreference()).codingAgents ?? DEFAULT_SELECTED_AGENTS,
    userDataPath: deps.platform.app.getPath("userData"),
  });
  return {
    hasActiveLocalWork: localPrep.hasActiveLocalWork,
    part: {
      bridge: { destroyedProjects: { cleanupDestroyedDesktopProject }, localPrep, projectSelection },
      atQuit: { "desktopLocalPrepService.stopLocalWork": stopLocalWork },
      // The work belongs to the previous account, whose user can continue it later.
      onAccountChange: stopLocalWork,
    } satisfies RuntimePart,
  };

  async function cleanupDestroyedDesktopProject(request: DestroyedDesktopProjectCleanupRequest) {
    try {
      // Without a fingerprint there is nothing to look ports up by, so the release is skipped. The
      // `await` matters: without it a rejection would escape the catch below.
      if (request.projectFingerprint) await deps.forgetProjectPorts(request.projectFingerprint);
    } catch (error) {
      // This can fail on a full disk. The cleanup below frees space, so it still has to run.
      console.error("[desktop-ports] a project that is gone keeps its ports", { error: errorMessage(error) });
    }
    // The account scope is looked up at cleanup time and may be null. Errors from here on aren't
    // caught, so unlike a failed port release they reach the caller.
    return cleanupDestroyedDesktopProjectState({
      ...request,
      accountScope: await resolveDesktopAccountScope(),
      homeDir,
    });
  }
}
