import { client } from "../client.ts";
import type { ProjectRequests } from "../project-setup/create-scan-actions.ts";
import { excludeFiles, type FileChoices } from "../project-setup/file-choices.ts";
import type { ReviewChoiceActions } from "../project-setup/review-choices.ts";

/** Leaves out new files explicitly: those of a repository without commits would travel otherwise. */
const NO_WORK = { copyLocalChanges: false, copyUntrackedIndependently: true, includeUntrackedArchives: false };

export type BundleActions = ReturnType<typeof createBundleActions>;

/** The person's actions after approving a project, until it has a machine. */
export function createBundleActions({
  ask,
  choices,
  onChange,
  readSnapshot,
  repo,
}: ProjectRequests & { choices: ReviewChoiceActions; onChange(): void }) {
  const desktopInit = client.desktopInit!;
  let isAtReview = false;
  let waiting = 0;
  const describeProject = () => ({ repo, selectedAgents: readSnapshot().selectedAgents });
  const askOnce = async (request: Parameters<typeof ask>[0]) => {
    waiting++;
    await ask(request);
    waiting--;
    onChange();
  };
  const goTo = (review: boolean) => () => {
    isAtReview = review;
    onChange();
  };
  return {
    /** Whether the person has gone back from the bundle to the review. */
    isAtReview: () => isAtReview,
    /** True until the client has answered all requests. */
    isWaiting: () => waiting > 0,
    showReview: goTo(true),
    showBundle: goTo(false),

    prepare(): Promise<void> {
      const { approval, files } = choices.read();
      const copyLocalChanges = readSnapshot().dirtyWorktree?.copyLocalChanges !== false;
      isAtReview = false;
      return askOnce(async () => {
        const work = copyLocalChanges ? await chooseFiles(files) : NO_WORK;
        return desktopInit.prepareBundle({ ...describeProject(), ...approval!, ...work });
      });
    },
    upload: () => askOnce(() => desktopInit.uploadPreparedBundle(describeProject())),
    /** Gives up the machine, but keeps the project. */
    rebuild: () => askOnce(() => desktopInit.resetForBundleRebuild(describeProject())),
  };

  /** For files that are newer than the person's choices, the defaults apply. */
  async function chooseFiles(files: FileChoices) {
    const copyLocalChanges = true;
    if (Object.keys(files).length === 0) return { copyLocalChanges };
    const { defaultExclusions } = await desktopInit.enumerateUntrackedFileTree({ repo });
    const excludedPaths = [...excludeFiles(defaultExclusions.excludedPaths, files)];
    return { copyLocalChanges, untrackedExclusions: { ...defaultExclusions, excludedPaths } };
  }
}
