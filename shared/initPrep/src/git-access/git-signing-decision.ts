/*
 * Turns the user's choice of `create`, `copy` or `skip` into the decision that is stored for the
 * project. Before a choice, the decision only wraps the detected plan. Once a mode is chosen, a
 * plan is detected or reused, completed with the account's keys for `create`, validated, and then
 * used to list the public keys. An error at any of these steps means that no new decision is
 * returned, though keys may already have been created.
 */
import type { DesktopProjectLayout } from "../project/project-layout.ts";
import { assertOpenPgpToolsAvailable } from "./assert-openpgp-tools-available.ts";
import { buildCreateGitSigningPlan } from "./create-git-signing-plan.ts";
import { detectDesktopGitSigningSetup } from "./detect-git-signing-setup.ts";
import { type GitSigningMode, type GitSigningSetupPlan, normalizeGitSigningFormat } from "./git-signing-plan.ts";
import type { SigningContext } from "./signing-context.ts";
import { buildSigningPublicKeys, type GitSigningPublicKey } from "./signing-public-keys.ts";

/**
 * `satisfies` checks the entries against the type, while the wider declared type lets `includes`
 * take any string.
 */
const MODES: readonly string[] = ["create", "copy", "skip"] satisfies GitSigningMode[];

/** The user's decision about signed commits on the project's machine. */
export interface GitSigningDecision {
  status: "needs_decision" | "not_detected" | "selected" | "skipped";
  plan: GitSigningSetupPlan | null;
  selectedMode: GitSigningMode | null;
  copyConfirmed: boolean;
  publicKeys: GitSigningPublicKey[];
  /** Both paths are relative to the staging folder. */
  payloadManifestPath: string | null;
  payloadArchivePath: string | null;
  updatedAt: string;
}

/** Builds what is stored until the user has decided. */
export function createDesktopGitSigningDecisionFromPlan({
  plan,
  updatedAt = new Date().toISOString(),
}: {
  plan: GitSigningSetupPlan;
  updatedAt?: string;
}): GitSigningDecision {
  // Even a plan that is `ready` still needs a decision. Only one in which nothing is configured
  // does not.
  return {
    status: plan.status === "not_configured" ? "not_detected" : "needs_decision",
    plan,
    selectedMode: null,
    copyConfirmed: false,
    publicKeys: [],
    payloadManifestPath: null,
    payloadArchivePath: null,
    updatedAt,
  };
}

/** Builds the decision for the chosen mode. Creates the account's keys if needed. Throws if the mode can't work. */
export async function buildSelectedDesktopGitSigningDecision({
  copyConfirmed,
  mode,
  previousDecision,
  ...context
}: SigningContext & {
  copyConfirmed: boolean;
  mode: unknown;
  previousDecision: GitSigningDecision | null;
}): Promise<GitSigningDecision> {
  assertMode(mode);
  let plan = previousDecision?.plan ?? null;
  // A copy needs the keys as they are now, so it detects them each time. `create` does so only if
  // the stored plan no longer fits, and `skip` keeps whatever plan was stored.
  if (mode === "copy" || (mode === "create" && !isUsable(plan, context.projectLayout))) {
    plan = await detectDesktopGitSigningSetup(context);
  }
  if (mode === "create" && plan) plan = await buildCreateGitSigningPlan({ ...context, plan });
  // Has to follow the step above, because for `create` it may be the new keys that make the plan
  // ready.
  await validateModeSelection({ ...context, copyConfirmed, mode, plan });
  const selectedPlan = plan && { ...plan, selectedMode: mode };
  // `copyConfirmed` can simply follow the mode, since validation has already thrown for a copy
  // without confirmation.
  return {
    status: mode === "skip" ? "skipped" : "selected",
    plan: selectedPlan,
    selectedMode: mode,
    copyConfirmed: mode === "copy",
    publicKeys: await buildSigningPublicKeys({ ...context, mode, plan: selectedPlan }),
    payloadManifestPath: null,
    payloadArchivePath: null,
    updatedAt: new Date().toISOString(),
  };
}

export async function validateModeSelection({
  copyConfirmed,
  env,
  mode,
  plan,
  projectLayout,
}: Pick<SigningContext, "env" | "projectLayout"> & {
  copyConfirmed: boolean;
  mode: GitSigningMode;
  plan: GitSigningSetupPlan | null;
}): Promise<void> {
  assertMode(mode);
  if (mode === "skip") return;
  // Without profiles, the formats come from the repositories' settings. A user of OpenPGP who
  // lacks GnuPG then learns what to install, instead of getting the vaguer error below.
  const formats = plan?.profiles.length
    ? plan.profiles.map(({ format }) => format)
    : plan?.repos.map(({ rawFormat }) => normalizeGitSigningFormat(rawFormat).format);
  if (mode === "copy" && formats?.includes("openpgp")) await assertOpenPgpToolsAvailable({ env, projectLayout });
  if (plan?.status !== "ready" || plan.profiles.length === 0) {
    throw new Error(
      "No complete local Git signing profile was found. Configure local commit signing first, then retry. Or skip Git signing setup.",
    );
  }
  if (mode === "create") return;
  if (copyConfirmed !== true) throw new Error("Copying Git signing material requires explicit confirmation.");
  // All profiles must be copyable. The first that isn't supplies the message.
  const withoutCopy = plan.profiles.find(({ copyAvailability }) => !copyAvailability.available);
  if (withoutCopy) throw new Error(withoutCopy.copyAvailability.detail ?? "This signing key cannot be copied.");
}

function assertMode(mode: unknown): asserts mode is GitSigningMode {
  // The cast is only for the compiler: a value that isn't a string equals no entry and is refused
  // too.
  if (!MODES.includes(mode as string)) throw new Error("Desktop Git signing setup mode is invalid.");
}

/** False if other repositories are selected by now, or if the plan lacks settings that may have been added since. */
function isUsable(plan: GitSigningSetupPlan | null, { repos }: Pick<DesktopProjectLayout, "repos">): boolean {
  // Compares position by position, so the same repositories in another order count as a change.
  // Without a plan the first comparison is with undefined and fails.
  const isSameProject =
    plan?.repos.length === repos.length &&
    repos.every(({ relPath }, index) => plan.repos[index]?.repoRelPath === relPath);
  // A plan without profiles is detected again as well, since a signing setup may have been added
  // in the meantime.
  return isSameProject && plan.profiles.length > 0 && plan.remoteInstall.incompleteRepoRelPaths.length === 0;
}
