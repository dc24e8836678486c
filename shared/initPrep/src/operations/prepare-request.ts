import {
  normalizeDesktopInitBundleUntrackedExclusions,
  type UntrackedExclusions,
} from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import { isRecord, readText } from "@orvane/forgebay-core/read-value";
import { upgradeDesktopAgentConfigScan } from "../agent-config/upgrade-desktop-agent-config-scan.ts";
import { bindPlanToKnownFiles } from "../plan/bind-plan-to-known-files.ts";
import { readSetupReviewState } from "../plan/read-setup-review-state.ts";
import type { SetupPlan } from "../plan/setup-plan.ts";
import type { SetupReviewState } from "../plan/setup-review-state.ts";
import type { SelectedAgents } from "../selection/remote-preflight.ts";
import { createForkStartupScriptSetup } from "../state/fork-startup-script-setup.ts";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";
import { normalizeSelectedAgents } from "../state/request-values.ts";
import { normalizeApprovedPlan } from "./normalize-approved-plan.ts";
import type { BundleRequest, Sent } from "./requests.ts";

/** The person's choices for a bundle. */
export interface PrepareRequest {
  selectedAgents: SelectedAgents;
  approvedSetupPlan: SetupPlan;
  /** The review that the page sent. Null to keep the one in the project's state. */
  setupReviewState: SetupReviewState | null;
  /** The untracked files that stay here. Null for the default exclusions. */
  untrackedExclusions: UntrackedExclusions | null;
  includeDatabaseDumps: boolean;
  includeUntrackedArchives: boolean;
  copyLocalChanges: boolean;
  /** Whether the person decides on untracked files separately from the other local changes. */
  copyUntrackedIndependently: boolean;
  forkStartupBranch: string;
  forkStartupScript: unknown;
  initialProjectConfiguration: unknown;
  setupThreadModelChoice: unknown;
}

export function readPrepareRequest(request: Sent<BundleRequest>): PrepareRequest {
  return {
    selectedAgents: normalizeSelectedAgents(request.selectedAgents),
    approvedSetupPlan: normalizeApprovedPlan(request.approvedSetupPlan),
    setupReviewState: readSetupReviewState(request.setupReviewState),
    untrackedExclusions: request.untrackedExclusions
      ? normalizeDesktopInitBundleUntrackedExclusions(request.untrackedExclusions)
      : null,
    includeDatabaseDumps: request.includeDatabaseDumps !== false,
    includeUntrackedArchives: request.includeUntrackedArchives !== false,
    copyLocalChanges: request.copyLocalChanges !== false,
    copyUntrackedIndependently: request.copyUntrackedIndependently === true,
    forkStartupBranch: readText(request.forkStartupBranch),
    forkStartupScript: request.forkStartupScript,
    initialProjectConfiguration: request.initialProjectConfiguration,
    setupThreadModelChoice: request.setupThreadModelChoice ?? null,
  };
}

/** Makes sure that a request's plans name no unknown file outside the project: a page may send anything. */
export async function bindPrepareRequest(
  request: PrepareRequest,
  { setupReviewState: known }: Pick<DesktopLocalPrepState, "setupReviewState">,
  place: { homeDir?: string; projectRoot: string },
): Promise<PrepareRequest> {
  const { setupReviewState } = request;
  const bind = (plan: SetupPlan) => bindPlanToKnownFiles({ ...place, plan, knownPlan: known?.setupPlan ?? null });
  return {
    ...request,
    approvedSetupPlan: await bind(request.approvedSetupPlan),
    setupReviewState: setupReviewState && { ...setupReviewState, setupPlan: await bind(setupReviewState.setupPlan) },
  };
}

/** Stores what the person has chosen. Call it within `changeState`. */
export async function takePrepareRequest(state: DesktopLocalPrepState, request: PrepareRequest): Promise<void> {
  const { forkStartupBranch, forkStartupScript, initialProjectConfiguration, setupReviewState } = request;
  const knownReview = state.setupReviewState;
  if (setupReviewState && knownReview && isOutdated(setupReviewState, knownReview)) {
    throw new Error("The setup review has changed since it was approved. Approve it again.");
  }
  if (initialProjectConfiguration !== undefined && !isRecord(initialProjectConfiguration)) {
    throw new Error("Initial project configuration is invalid.");
  }
  const { agentConfig, agentConfigSelection } = await upgradeDesktopAgentConfigScan(state);
  state.agentConfig = agentConfig ?? null;
  state.agentConfigSelection = agentConfigSelection ?? {};
  state.setupReviewState = setupReviewState ?? knownReview;
  state.selectedAgents = request.selectedAgents;
  state.initialProjectConfiguration = initialProjectConfiguration;
  state.setupThreadModelChoice = request.setupThreadModelChoice;
  state.forkStartupScript = createForkStartupScriptSetup({
    branch: forkStartupBranch,
    repo: state.repo,
    startupScript: forkStartupScript,
  });
  // The other fields of `dirtyWorktree` are read from the project.
  if (state.dirtyWorktree) state.dirtyWorktree.copyLocalChanges = request.copyLocalChanges;
}

/** A known review with a date in the future doesn't count: the clock was set back, so a new approval looks older. */
function isOutdated(approved: SetupReviewState, known: SetupReviewState): boolean {
  return approved.updatedAt < known.updatedAt && known.updatedAt <= new Date().toISOString();
}
