import { client } from "../client.ts";
import type { ProjectRequests } from "../project-setup/create-scan-actions.ts";
import { excludeFiles, type FileChoices } from "../project-setup/file-choices.ts";
import type { ReviewChoiceActions } from "../project-setup/review-choices.ts";

/** A repository without commits is nothing but new files, which would travel if they weren't a choice of their own. */
const NO_WORK = { copyLocalChanges: false, copyUntrackedIndependently: true, includeUntrackedArchives: false };

export type BundleActions = ReturnType<typeof createBundleActions>;

/** What people can do between the approval and the machine. */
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
    /** Whether the person has gone back to the review of a bundle. */
    isAtReview: () => isAtReview,
    /** Until the client has done what was asked for. */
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
    /** Gives the machine up, and not the project. */
    rebuild: () => askOnce(() => desktopInit.resetForBundleRebuild(describeProject())),
  };

  /** Of what has come since the person chose, the defaults hold. */
  async function chooseFiles(files: FileChoices) {
    const copyLocalChanges = true;
    if (Object.keys(files).length === 0) return { copyLocalChanges };
    const { defaultExclusions } = await desktopInit.enumerateUntrackedFileTree({ repo });
    const excludedPaths = [...excludeFiles(defaultExclusions.excludedPaths, files)];
    return { copyLocalChanges, untrackedExclusions: { ...defaultExclusions, excludedPaths } };
  }
}
