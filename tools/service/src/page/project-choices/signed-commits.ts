import type { GitSigningDecision } from "@orvane/init-prep/git-access/git-signing-decision";
import type {
  GitSigningMode,
  GitSigningProfile,
  GitSigningRepoPlan,
  GitSigningSetupPlan,
} from "@orvane/init-prep/git-access/git-signing-plan";
import { type Child, el } from "../dom.ts";
import { showName } from "../show-name.ts";

const FORMATS = { openpgp: "OpenPGP", ssh: "SSH" };

/** How the project's commits are signed here, and how its machine is to sign them. */
export function signedCommits(
  { plan, selectedMode, status }: GitSigningDecision,
  /** The mode that is being set up, if any. */
  wantedMode: GitSigningMode | null,
  onChoose: (mode: GitSigningMode) => unknown,
): Child {
  const own = plan?.profiles.filter(isOwn) ?? [];
  const copyProblem = findCopyProblem(own);
  // If commits aren't signed on this computer, no decision is needed, and "Don't sign" is preselected.
  const chosenMode = selectedMode ?? (status === "needs_decision" ? null : "skip");
  return el(
    "section",
    {},
    el("h2", {}, "Signed commits"),
    plan && describePlan(plan),
    el(
      "fieldset",
      { class: "ways", "aria-busy": String(wantedMode !== null) },
      way("create", "Sign with a new key", "It is made for your machines. Your own keys stay here."),
      way("copy", "Sign with a copy of your own key", copyProblem ?? own.map(describeCopy)),
      way("skip", "Don't sign", "Commits from the machine carry no signature."),
    ),
    el("p", { role: "status" }, wantedMode && wantedMode !== "skip" && "Setting up the key…"),
  );

  function way(mode: GitSigningMode, label: string, facts: Child): Child {
    return el(
      "label",
      { class: "choice" },
      el("input", {
        type: "radio",
        name: "signing",
        value: mode,
        checked: (wantedMode ?? chosenMode) === mode,
        disabled: mode === "copy" && Boolean(copyProblem),
        onchange: () => onChoose(mode),
      }),
      label,
      el("small", { class: "facts" }, facts),
    );
  }
}

function describePlan({ profiles, remoteInstall, repos }: GitSigningSetupPlan): Child {
  const isSigned = repos.some(({ commitGpgSign }) => commitGpgSign);
  const { incompleteRepoRelPaths, outOfScopeRepoRelPaths } = remoteInstall;
  const unusable = [...incompleteRepoRelPaths, ...outOfScopeRepoRelPaths];
  return [
    !isSigned && el("p", {}, "On this computer, the project's commits aren't signed."),
    profiles
      .filter(isOwn)
      .map(({ format, id, userEmail, userName }) =>
        el(
          "p",
          {},
          "On this computer, commits in ",
          names(repos.filter(({ profileId }) => profileId === id)),
          ` are signed with the ${FORMATS[format]} key of `,
          showName(`${userName} <${userEmail}>`),
          ".",
        ),
      ),
    unusable.length > 0 &&
      el(
        "p",
        { class: "warning" },
        "Signing is switched on, but its settings or keys aren't complete: ",
        names(repos.filter(({ repoRelPath }) => unusable.includes(repoRelPath))),
      ),
  ];
}

function names(repos: readonly GitSigningRepoPlan[]): Child {
  return repos.map(({ repoDisplayName }, index) => [index > 0 && ", ", showName(repoDisplayName)]);
}

/** Says why the person's own keys can't go to a machine; null if they can. */
function findCopyProblem(own: readonly GitSigningProfile[]): string | null {
  if (own.length === 0) return "There is no key of yours that signs here.";
  const problem = own.find(({ copyAvailability }) => !copyAvailability.available);
  return problem ? (problem.copyAvailability.detail ?? "This key can't be copied.") : null;
}

/** Shows the key's path: the project's author may have chosen the key, in the repository's settings. */
function describeCopy({ copyAvailability: { material, passphraseProtected, sourcePaths } }: GitSigningProfile): Child {
  const what = material === "gnupghome" ? "all private keys in" : "your private key";
  const limit = passphraseProtected && "Yours needs a passphrase, which agents can't enter: their commits fail. ";
  return [`The machine gets ${what} `, showName(sourcePaths[0] ?? ""), ". ", limit];
}

/** Whether the key is the person's own. After a choice, the plan also holds keys that the client has made. */
function isOwn({ copyAvailability }: GitSigningProfile): boolean {
  return copyAvailability.material !== null;
}
