/*
 * Supplies two bridge components: one for selecting a project, one for cleaning up after a
 * destroyed one. Both use the home folder and account scope of the accounts, while the preflight
 * and the preferred agents come from the backend client.
 */
import { cleanupDestroyedDesktopProjectState } from "@orvane/init-prep/selection/cleanup-destroyed-project";
import { createDesktopProjectSelectionService } from "@orvane/init-prep/selection/create-desktop-project-selection-service";
import { DEFAULT_SELECTED_AGENTS } from "@orvane/init-prep/selection/remote-preflight";
import type { Platform } from "../../platform/platform.ts";
import type { PlatformWindow } from "../../platform/windows.ts";
import type { Accounts } from "../accounts/create-accounts.ts";
import type { DestroyedDesktopProjectCleanupRequest } from "../bridge/contract/forgebay.ts";

export interface ProjectsDeps {
  accounts: Pick<Accounts, "homeDir" | "resolveDesktopAccountScope" | "serviceClient">;
  platform: Pick<Platform, "dialog">;
}

/** Projects on this computer, on their way to a machine. What the client keeps of them belongs to one account. */
export function createProjects({ accounts, platform: { dialog } }: ProjectsDeps) {
  const { homeDir, resolveDesktopAccountScope, serviceClient } = accounts;
  const projectSelection = createDesktopProjectSelectionService<PlatformWindow>({
    accountScopeProvider: resolveDesktopAccountScope,
    dialog,
    homeDir,
    remotePreflight: serviceClient.preflightDesktopInitProject,
    // Asks the backend at each call. Only a null or undefined preference gives the defaults: an
    // empty list stays empty, and a failed request is passed on as a failure.
    selectedAgentsProvider: async () =>
      (await serviceClient.fetchViewerCodingAgentPreference()).codingAgents ?? DEFAULT_SELECTED_AGENTS,
  });
  return { part: { bridge: { destroyedProjects: { cleanupDestroyedDesktopProject }, projectSelection } } };

  async function cleanupDestroyedDesktopProject(request: DestroyedDesktopProjectCleanupRequest) {
    // The scope and home folder come after the spread, so fields of the same names in a page's
    // request can't replace them.
    return cleanupDestroyedDesktopProjectState({
      ...request,
      accountScope: await resolveDesktopAccountScope(),
      homeDir,
    });
  }
}
