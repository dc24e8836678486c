/*
 * Packs the project into a staged bundle and records the result in the prep state. It first reads
 * the uncommitted work, what would stay behind on this computer and the shell environment, then
 * saves the choices that follow from them, builds the bundle and saves its description. Both saves
 * apply only while the phase is `packaging_bundle`, so the caller has to set that phase first.
 * Building takes place between the two saves, which leaves room for the person to change something
 * meanwhile.
 */
import { homedir } from "node:os";
import {
  DESKTOP_INIT_MAX_COMBINED_BUNDLE_BYTES,
  DESKTOP_INIT_MAX_UNCOMPRESSED_BUNDLE_BYTES,
  evaluateDesktopInitBundleSize,
} from "@orvane/forgebay-core/init-contract/bundle";
import { runTogether } from "@orvane/forgebay-core/run-together";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import type { ManagedPostgresDumpToolResolver } from "../databases/create-managed-postgres-dump-tool-resolver.ts";
import { sumUpLocalWork } from "../local-work/dirty-worktree.ts";
import { findLeftHere } from "../local-work/find-left-here.ts";
import { buildLeftHereWarnings, type LeftHere } from "../local-work/left-here.ts";
import { readLocalWork, type UntrackedFiles } from "../local-work/local-work.ts";
import { enumerateUntrackedFileTree } from "../local-work/untracked-file-tree.ts";
import type { DesktopProjectLayout } from "../project/project-layout.ts";
import { nameBundleStagingRoot } from "../staging/bundle-staging-dir.ts";
import { createInnerBundleStaging, type InnerBundleStagingResult } from "../staging/create-inner-bundle-staging.ts";
import { readAddedFiles } from "../state/added-files.ts";
import { buildLocalPrepWarnings } from "../state/build-local-prep-warnings.ts";
import { createBundleOptions } from "../state/bundle-options.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";
import { captureShellEnvironment } from "../state/shell-environment.ts";
import type { PrepareRequest } from "./prepare-request.ts";

/**
 * Makes the bundle of the project as it is now. Returns null if the person has meanwhile changed what travels: such a
 * change resets the phase, and the caller has to begin again.
 */
export async function stageProjectBundle(
  context: LocalPrepContext,
  request: PrepareRequest,
  {
    databaseDumpToolResolver,
    projectLayout,
  }: { databaseDumpToolResolver: ManagedPostgresDumpToolResolver | null; projectLayout: DesktopProjectLayout },
): Promise<DesktopLocalPrepSnapshot | null> {
  const { env, project, repo } = context;
  // The three reads don't need each other's results, so they run together. None of them touches
  // the state.
  const [{ localWork, untrackedExclusions }, known, shell] = await runTogether(
    () => listWork(projectLayout, request),
    () => findLeftHere(projectLayout),
    () => captureShellEnvironment({ cwd: projectLayout.projectRoot, env }),
  );

  const { copyUntrackedIndependently } = request;
  const current = await changeWhilePacking((state) => {
    // A choice already saved in the state wins over the request. As `??` passes over only null and
    // undefined, a saved `false` stays `false` even if the request says `true`.
    const copyLocalChanges = state.dirtyWorktree?.copyLocalChanges ?? request.copyLocalChanges;
    state.dirtyWorktree = sumUpLocalWork(localWork, copyLocalChanges);
    state.shallowRepoWarnings = buildLeftHereWarnings(known);
    // Archives of untracked files need a reason to travel: with `copyUntrackedIndependently` and
    // `copyLocalChanges` both false, `includeUntrackedArchives` becomes false whatever the request
    // says.
    state.bundleOptions = createBundleOptions({
      includeDatabaseDumps: request.includeDatabaseDumps,
      includeUntrackedArchives: request.includeUntrackedArchives && (copyUntrackedIndependently || copyLocalChanges),
      untrackedExclusions,
    });
    state.currentMessage = shell.captured
      ? "Collecting approved files, setup artifacts, and database dumps."
      : "Collecting approved files and setup artifacts with the desktop process environment.";
  });
  if (!current) return null;

  const { bundleOptions } = current.state;
  // Later fields override the spread state, so the order matters: `dirtyWorktree`, for instance,
  // gets the full `localWork` in place of the saved summary. The approved plan comes from the
  // request, the reviewed one from the state, and both are passed on.
  const bundle = await createInnerBundleStaging({
    ...current.state,
    ...bundleOptions,
    accountScope: project.accountScope,
    addedFiles: await readAddedFiles(project, current.state.addedFiles),
    approvedSetupPlan: request.approvedSetupPlan,
    databaseDumpToolResolver,
    databaseEnv: shell.env,
    dirtyWorktree: { ...current.state.dirtyWorktree!, copyUntrackedIndependently, localWork },
    gitSigningEnv: shell.env,
    homeDir: project.homeDir ?? homedir(),
    projectLayout,
    repo,
    reviewedSetupPlan: current.state.setupReviewState!.setupPlan,
    stagingRoot: nameBundleStagingRoot(project),
  });
  // The phase is checked again, as the person may have changed a choice during the packing. A
  // bundle made from outdated choices is then never recorded.
  const prepared = await changeWhilePacking((state) => recordBundle(state, bundle, known));
  return prepared?.snapshot ?? null;

  // `changeState` returns a snapshot whether or not the change was applied. The array tells the
  // two cases apart: it stays empty if the phase was wrong, and the result is then null.
  async function changeWhilePacking(change: (state: DesktopLocalPrepState) => void) {
    const changed: DesktopLocalPrepState[] = [];
    const snapshot = await context.changeState((state) => {
      if (state.phase !== "packaging_bundle") return;
      change(state);
      changed.push(state);
    });
    const [state] = changed;
    return state ? { snapshot, state } : null;
  }
}

/** Lists what isn't committed, with the exclusions that apply: the person's own, or else the default ones. */
async function listWork(
  projectLayout: DesktopProjectLayout,
  { untrackedExclusions }: Pick<PrepareRequest, "untrackedExclusions">,
) {
  // An empty list of exclusions is truthy, so it counts as the person's own choice and the
  // defaults stay out.
  if (untrackedExclusions) return { localWork: await readLocalWork(projectLayout), untrackedExclusions };
  // Shared by both steps, so that the untracked files are listed only once.
  const untrackedFiles: UntrackedFiles = new Map();
  // Has to finish before `readLocalWork` below, which is given the same map.
  const { defaultExclusions } = await enumerateUntrackedFileTree({ projectLayout, maxStats: 0, untrackedFiles });
  return {
    localWork: await readLocalWork(projectLayout, untrackedFiles),
    untrackedExclusions: defaultExclusions,
  };
}

/**
 * Changes the given state in place, so it must run inside a state change.
 */
function recordBundle(state: DesktopLocalPrepState, staged: InnerBundleStagingResult, known: LeftHere): void {
  const { gitSigningSetup, innerManifest, leftHere, lfsWorktree, repoSshSetup, sizeBytes } = staged;
  // The encrypted size is passed as 0, so the verdict here rests on the uncompressed size.
  const sizeEvaluation = evaluateDesktopInitBundleSize({ uncompressedSizeBytes: sizeBytes, encryptedSizeBytes: 0 });
  state.repoSshSetup = repoSshSetup;
  // Keeps `publicKeys`: the person may have registered a key meanwhile, which doesn't affect the bundle.
  const { publicKeys } = state.gitSigningSetup ?? {};
  // Keys in the state replace those of the bundle; without any, the bundle's own value stays. If
  // the bundle has no signing setup, the result is empty too and the keys are not carried over.
  state.gitSigningSetup = gitSigningSetup && { ...gitSigningSetup, ...(publicKeys && { publicKeys }) };
  const foundWhilePacking = buildLeftHereWarnings(leftHere);
  state.warnings = [
    ...buildLocalPrepWarnings({
      lfsWorktree,
      managedGithubAccess: state.managedGithubAccess,
      projectRepos: innerManifest.projectRepos,
    }),
    ...foundWhilePacking,
  ];
  // With stashed files `a` and `b` known before and a stash `a` reported by the packing, only `b`
  // is left to warn about. The filter below then compares codes alone, so an earlier warning is
  // dropped even if its details differ from the new one.
  const stashedFiles = known.stashedFiles.filter((name) => !leftHere.stashes.includes(name));
  // Leaves out what `warnings` says already.
  state.shallowRepoWarnings = buildLeftHereWarnings({ ...known, stashedFiles }).filter(
    (warning) => !foundWhilePacking.some(({ code }) => code === warning.code),
  );
  state.bundle = {
    stagingRoot: staged.stagingRoot,
    agentConfigManifestPath: staged.agentConfigManifestPath,
    agentSettings: staged.agentSettings,
    agentThreadHistoryManifestPath: staged.agentThreadHistoryManifestPath,
    databaseManifestPath: staged.databaseManifestPath,
    categories: staged.categories,
    inventory: staged.inventory,
    uncompressedSizeBytes: sizeBytes,
    maxUncompressedBytes: DESKTOP_INIT_MAX_UNCOMPRESSED_BUNDLE_BYTES,
    maxCombinedBytes: DESKTOP_INIT_MAX_COMBINED_BUNDLE_BYTES,
    sizeEvaluation,
  };
  // The phase moves on even if the bundle is too large; only the message and `sizeEvaluation` tell
  // the difference. Leaving `packaging_bundle` also means that a further guarded change would do
  // nothing.
  state.phase = "bundle_prepared";
  state.currentMessage = sizeEvaluation.ok
    ? "Bundle contents are ready to review."
    : "Bundle contents exceed the upload size limit.";
}
