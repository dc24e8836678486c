/*
 * Turns a chosen folder into a result that says whether setup can start or resume there. The work
 * runs strictly in order: resolve the folder, select its content, settle the project id, check the
 * alias, read the local setup, ask the service, then decide how to resume. Each stage can end the
 * run early, and the shape of the refusal shows how far it got. A caller that validates the same
 * folder again can hand back the context of the last run, which saves discovery and, if the
 * request is unchanged, the question to the service.
 */
import { randomUUID } from "node:crypto";
import { realpath, stat } from "node:fs/promises";
import { basename, resolve } from "node:path";
import type { ForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import {
  type DesktopInitProject,
  resolveDesktopInitProjectDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import type { DesktopInitRegistryConflict } from "@orvane/forgebay-core/init-contract/registry-conflict";
import {
  type DesktopInitResumeDecision,
  resolveDesktopInitResumeDecision,
} from "@orvane/forgebay-core/init-contract/resume-decision";
import type { ProcessProbe } from "@orvane/forgebay-core/is-process-running";
import { migrateLegacyForgebayLocalState } from "@orvane/forgebay-core/legacy-state-migration";
import { readText } from "@orvane/forgebay-core/read-value";
import { slugify } from "@orvane/forgebay-core/slugify";
import type { DirtyWorktreeState } from "../git/path-preview.ts";
import { UnusableGitError } from "../git/unusable-git-error.ts";
import { readProjectDirtyWorktreeState } from "../local-work/dirty-worktree.ts";
import type { PersonalPlaces } from "../project/personal-places.ts";
import { readProjectRootMarker } from "../project/project-root-marker.ts";
import type { RepoIdentity } from "../project/repo-identity.ts";
import { findOriginalFolder } from "./find-original-folder.ts";
import { type LocalSetup, readLocalSetup, removeOrphanedSetup } from "./local-setup.ts";
import { buildProjectPreview, buildRepoIdentity, type ProjectPreview } from "./project-preview.ts";
import { DesktopProjectSelectionValidationError, type ProjectSelectionError } from "./project-selection-error.ts";
import {
  buildRemotePreflightRequest,
  DEFAULT_SELECTED_AGENTS,
  normalizeRemotePreflight,
  type RemotePreflight,
  type RemotePreflightRequest,
  type SelectedAgents,
} from "./remote-preflight.ts";
import { type ProjectContent, selectProjectContent } from "./select-project-content.ts";
import { type DesktopProjectAliasValidation, validateDesktopProjectAlias } from "./validate-project-alias.ts";

export interface ProjectDirectoryValidation extends PersonalPlaces {
  /**
   * Needn't be text: a value from which no text can be read is refused with the code
   * missing_project_directory instead of causing a type error.
   */
  selectedPath: unknown;
  /** The machine's name. Without it, the folder's name is used. */
  alias?: string | null;
  selectedRepoRelPaths?: unknown;
  selectedProjectRootEntryRelPaths?: unknown;
  selectedAgents?: SelectedAgents;
  /** The account whose local state counts; null for state from before there were accounts. */
  accountScope?: ForgebayAccountScope | null;
  /** Asks the service what it knows of the project. */
  remotePreflight?: ((request: RemotePreflightRequest) => Promise<unknown>) | null;
  /**
   * Asked only after the service has answered. Its answer counts as reattachable work only if it
   * carries the same project id.
   */
  activeLocalWorkProvider?: ActiveLocalWorkProvider | null;
  /**
   * The context is ignored if it belongs to another folder. onContext gets a new one once the
   * service's answer has been normalized, so runs that end earlier leave the caller with the old
   * context.
   */
  reuse?: { context: ProjectDirectoryContext | null; onContext(context: ProjectDirectoryContext): void } | null;
  processProbe?: ProcessProbe;
}

/** Returns the work that this process is doing for a project right now. */
export type ActiveLocalWorkProvider = (query: {
  projectId: string;
  project: ProjectPreview;
  repo: RepoIdentity;
}) => { projectId: string } | null;

/** Results that the next validation of the same folder can reuse. */
export interface ProjectDirectoryContext {
  /**
   * The real path with symbolic links resolved, so two routes to one folder share a context.
   */
  normalizedSelectedPath: string;
  availableDiscovery: ProjectContent["available"];
  existingInventory: ProjectContent["inventory"];
  /**
   * Keeps a newly made id the same across validations. As it isn't in the folder yet, a run
   * without this would make another random one.
   */
  projectIdResult: ProjectIdResult;
  /**
   * The key is the whole request as JSON, so any change in the request makes the stored value
   * unusable.
   */
  preflight: { key: string; value: unknown };
}

interface ProjectIdResult {
  projectId: string;
  /** True for a new id, which isn't written into the folder yet. */
  created: boolean;
}

/**
 * A null aliasValidation means that the run stopped before the alias was checked. The refusal with
 * a project is a bad alias; the one with localLocks and localPrep is a failed preflight, where the
 * local setup had already been read.
 */
export type DesktopProjectValidationResult =
  | AcceptedProject
  | { ok: false; aliasValidation: null; error: ProjectSelectionError; repo: null }
  | {
      ok: false;
      aliasValidation: DesktopProjectAliasValidation;
      error: ProjectSelectionError;
      project: ProjectPreview;
      repo: RepoIdentity;
    }
  | ({
      ok: false;
      aliasValidation: DesktopProjectAliasValidation;
      error: ProjectSelectionError;
      repo: RepoIdentity;
    } & Pick<LocalSetup, "localLocks" | "localPrep">);

export interface AcceptedProject extends Omit<LocalSetup, "isRemoteBacked"> {
  ok: true;
  aliasValidation: DesktopProjectAliasValidation;
  dirtyWorktree: DirtyWorktreeState;
  project: ProjectPreview;
  /**
   * When true, the id exists only in this result and in the reuse context, so whoever goes on with
   * the setup has to carry it along.
   */
  projectIdCreated: boolean;
  projectStateDir: string;
  registryConflict: DesktopInitRegistryConflict;
  /** The service's answer as it came. */
  remotePreflight: unknown;
  repo: RepoIdentity;
  resumeDecision: DesktopInitResumeDecision;
}

/** Says what a machine would get of a folder and how its setup can go on. Writes nothing into the folder. */
export async function validateDesktopProjectDirectory(
  validation: ProjectDirectoryValidation,
): Promise<DesktopProjectValidationResult> {
  try {
    return await validate(validation);
  } catch (error) {
    // Only the two known error classes become a result. Anything else is unexpected and is thrown
    // on to the caller.
    const refusal = describeRefusal(error);
    if (!refusal) throw error;
    return { ok: false, aliasValidation: null, error: refusal, repo: null };
  }
}

function describeRefusal(error: unknown): ProjectSelectionError | null {
  if (error instanceof UnusableGitError) {
    // An unusable Git has its text in summary, which becomes the message; of the rest, only the
    // reason goes into the details.
    const { action, code, reason, summary } = error.details;
    return { action, code, details: { reason }, message: summary };
  }
  if (!(error instanceof DesktopProjectSelectionValidationError)) return null;
  const { action, code, details, message } = error;
  return { action, code, details, message };
}

async function validate(validation: ProjectDirectoryValidation): Promise<DesktopProjectValidationResult> {
  const { accountScope = null, homeDir, processProbe, reuse = null } = validation;
  const projectRoot = await findProjectFolder(validation.selectedPath);
  // Compared after the folder has been resolved, so a relative path or a link still finds its
  // context.
  const context = reuse?.context?.normalizedSelectedPath === projectRoot ? reuse.context : null;
  const content = await selectProjectContent({
    known: context && { available: context.availableDiscovery, inventory: context.existingInventory },
    places: validation,
    projectRoot,
    selectedProjectRootEntryRelPaths: validation.selectedProjectRootEntryRelPaths,
    selectedRepoRelPaths: validation.selectedRepoRelPaths,
  });
  // A reused id also skips the search for an original folder, along with its created flag, which
  // stays true until a run without this context finds the id in the folder.
  const projectIdResult = context?.projectIdResult ?? (await resolveProjectId(content, { accountScope, homeDir }));
  const { created, projectId } = projectIdResult;
  const project = await buildProjectPreview(content, projectId);

  // Only null or undefined falls back to the folder's name: for /work/shop that is the slug of
  // "shop". An empty alias goes to the check as it is.
  const aliasValidation = validateDesktopProjectAlias(validation.alias ?? slugify(basename(projectRoot)));
  const repo = buildRepoIdentity(content, projectId, aliasValidation.alias);
  // Returns before any local state is migrated or read and before the service is asked. The repo
  // is built first because this refusal carries it too.
  if (!aliasValidation.ok) return { ok: false, aliasValidation, error: aliasValidation.error, project, repo };

  // A new id can't have older state, and without an account there is nowhere to move it. This has
  // to finish before readLocalSetup looks for the account's state.
  if (accountScope && !created) {
    await migrateLegacyForgebayLocalState({ accountScope, homeDir, projectIds: [projectId] });
  }
  const place = { accountScope, homeDir, projectId };
  const [dirtyWorktree, foundSetup] = await Promise.all([
    readProjectDirtyWorktreeState(
      { repos: content.selected.repos.map(({ absolutePath, ...repo }) => ({ ...repo, repoRoot: absolutePath })) },
      null,
    ),
    readLocalSetup(place, processProbe),
  ]);

  let remote: RemotePreflight;
  // Everything thrown in this block, by onContext as well, is reported as remote_preflight_failed
  // and doesn't reach the caller as an exception.
  try {
    const request = buildRemotePreflightRequest(repo, validation.selectedAgents ?? DEFAULT_SELECTED_AGENTS);
    const key = JSON.stringify(request);
    // A cached answer from before the setup began could get the setup's local state deleted.
    const known = context?.preflight.key === key && !foundSetup.isRemoteBacked ? context.preflight : null;
    // Without a remotePreflight function the value is null, which goes through the same
    // normalization as a real answer.
    const value = known ? known.value : ((await validation.remotePreflight?.(request)) ?? null);
    remote = normalizeRemotePreflight(value, projectId);
    reuse?.onContext({
      normalizedSelectedPath: projectRoot,
      availableDiscovery: content.available,
      existingInventory: content.inventory,
      preflight: { key, value },
      projectIdResult,
    });
  } catch (error) {
    // Takes the setup as it was found: without an answer from the service, nothing local is
    // removed.
    const { localLocks, localPrep } = foundSetup;
    return { ok: false, aliasValidation, error: describePreflightFailure(error), localLocks, localPrep, repo };
  }

  // Both conditions are needed before local state is deleted. For a remote-backed setup the cached
  // answer was skipped above, so this confirmation comes from the current call.
  const isOrphaned = foundSetup.isRemoteBacked && remote.confirmsNoSetup;
  const { localLocks, localPrep, pendingBundleDataKey } = isOrphaned
    ? await removeOrphanedSetup(place, foundSetup, processProbe)
    : foundSetup;
  // Asked after the possible removal, so the answer describes the work at the moment of the resume
  // decision.
  const activeWork = validation.activeLocalWorkProvider?.({ projectId, project, repo });
  return {
    ok: true,
    aliasValidation,
    dirtyWorktree,
    localLocks,
    localPrep,
    pendingBundleDataKey,
    projectIdCreated: created,
    project,
    projectStateDir: resolveDesktopInitProjectDir(place),
    registryConflict: remote.registryConflict,
    remotePreflight: remote.value,
    repo,
    resumeDecision: resolveDesktopInitResumeDecision({
      jobPhase: remote.jobPhase,
      localLock: localLocks.status,
      localState: localPrep.state,
      pendingBundleDataKey,
      reattachableLocalWork: readText(activeWork?.projectId) === projectId,
    }),
  };
}

async function findProjectFolder(selectedPath: unknown): Promise<string> {
  // Throws the selection error that validateDesktopProjectDirectory turns into a result. A path
  // that can't be examined counts as missing, whatever the reason.
  const text = readText(selectedPath);
  if (!text) {
    const action = "Choose a project folder.";
    throw new DesktopProjectSelectionValidationError({ action, code: "missing_project_directory", message: action });
  }
  // A relative path is taken from the process's working directory, and the error details show the
  // resulting absolute path.
  const path = resolve(text);
  const info = await stat(path).catch(() => null);
  if (info?.isDirectory()) return realpath(path);
  throw new DesktopProjectSelectionValidationError({
    ...(info
      ? {
          action: "Choose a folder, not a file.",
          code: "project_directory_not_folder",
          message: "The selected project path is not a folder.",
        }
      : {
          action: "Choose an existing project folder.",
          code: "project_directory_missing",
          message: "The selected project folder does not exist.",
        }),
    details: { selectedPath: path },
  });
}

/**
 * Finds the id that the folder already carries, or makes a random one. An id found in a copied
 * folder isn't kept: if findOriginalFolder names another folder for it, the copy gets its own id,
 * so the two don't share local state.
 */
async function resolveProjectId(
  { available }: ProjectContent,
  place: Omit<DesktopInitProject, "projectId">,
): Promise<ProjectIdResult> {
  const { projectRoot, projectRootIsGitRepo, repos } = available;
  // When the project root is itself a Git repo, the id comes from the first available repo;
  // otherwise it comes from the marker in the root folder. Either may be absent.
  const projectId = projectRootIsGitRepo
    ? repos[0]?.existingProjectId
    : (await readProjectRootMarker(projectRoot))?.projectId;
  const isOwn = projectId && !(await findOriginalFolder({ ...place, projectId }, projectRoot));
  return isOwn ? { projectId, created: false } : { projectId: randomUUID(), created: true };
}

/**
 * The text is the same for every cause; the actual error is kept only as the reason in the
 * details.
 */
function describePreflightFailure(error: unknown): ProjectSelectionError {
  return {
    action: "Sign in and try checking the project again.",
    code: "remote_preflight_failed",
    details: { reason: errorMessage(error) },
    message: "Could not check this project against your existing projects.",
  };
}
