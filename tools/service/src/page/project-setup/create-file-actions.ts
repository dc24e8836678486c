import { client } from "../client.ts";
import { describeFailure } from "../format.ts";
import type { ProjectRequests } from "./create-scan-actions.ts";
import {
  type EditedFile,
  findEditedFile,
  forgetEditedFile,
  givenUp,
  hasChanges,
  keepEditedFile,
  saveEditedFile,
} from "./edited-files.ts";

export type FileActions = ReturnType<typeof createFileActions>;

type ReviewedFile = Pick<EditedFile, "id" | "title">;

interface FileActionDeps extends ProjectRequests {
  account: string | null;
  onChange(): void;
  /** Shows a message also when the person has left the project. */
  tell(notice: string): void;
}

/** What people can do about the setup files that a machine gets. */
export function createFileActions({ account, ask, onChange, readSnapshot, repo, tell }: FileActionDeps) {
  const desktopInit = client.desktopInit!;
  const project = { account, repo };
  let lastReview: string | undefined;
  /** Sends a request that doesn't change the project's snapshot. */
  const askAside = (request: () => Promise<unknown>) => ask(() => request().then(readSnapshot));
  const open = ({ id, title }: ReviewedFile, content: string) =>
    keepEditedFile({ ...project, id, title, content, saved: content, version: (readEdited()?.version ?? 0) + 1 });
  return {
    readEdited,
    readUnsaved,
    type(content: string): void {
      const file = readEdited();
      if (file) file.content = content;
      onChange();
    },
    /** Call it after each new snapshot: reads the open file again if a scan may have copied it anew. */
    follow(): void {
      const review = readSnapshot().setupReviewState?.updatedAt;
      const isNew = review !== lastReview;
      lastReview = review;
      const file = readEdited();
      if (file && isNew) void askAside(() => readAgain(file));
    },
    add: () =>
      ask(async () => {
        const answer = await desktopInit.addEnvFile({ repo });
        return "cancelled" in answer ? readSnapshot() : answer;
      }),
    remove: (envFileId: string) => ask(() => desktopInit.removeEnvFile({ repo, envFileId })),
    edit: (file: ReviewedFile) =>
      askAside(async () => {
        const { content } = await desktopInit.readEnvStaging({ repo, envFileId: file.id });
        const unsaved = readUnsaved();
        if (unsaved) await saveEditedFile(unsaved);
        if (readEdited()?.id !== file.id) open(file, content);
      }),
    reset: (file: ReviewedFile) =>
      askAside(async () => {
        const { content } = await desktopInit.resetEnvStaging({ repo, envFileId: file.id });
        open(file, content);
      }),
    save: (file: EditedFile) =>
      askAside(async () => {
        await saveEditedFile(file);
        forgetEditedFile(file);
      }),
    close: () => askAside(async () => forgetEditedFile(readEdited())),
    /** Saves the open file's changes when the person leaves the project. */
    leave(): Promise<void> {
      const file = readEdited();
      const leaving = saveLeft(file);
      if (file) file.leaving = leaving;
      return leaving;
    },
    /** Resolves once the changes of the last visit are saved or refused. Until then, "Cancel" couldn't undo them. */
    whenLeft: async () => findEditedFile(project)?.leaving,
  };

  async function readAgain(file: EditedFile): Promise<void> {
    const { content } = await desktopInit.readEnvStaging({ repo, envFileId: file.id });
    const isTheirs = hasChanges(file);
    file.saved = content;
    if (isTheirs || readEdited() !== file) return;
    file.content = content;
    // Keep the field, as a new one would lose the focus.
    const field = document.querySelector<HTMLTextAreaElement>(".file-editor textarea");
    if (field) field.value = content;
  }

  async function saveLeft(file: EditedFile | null): Promise<void> {
    if (givenUp.has(repo.projectId)) return;
    try {
      if (file && hasChanges(file)) await saveEditedFile(file);
      forgetEditedFile(file);
    } catch (error) {
      tell(describeFailure(error));
    }
  }

  function readEdited(): EditedFile | null {
    const file = findEditedFile(project);
    const plan = readSnapshot()?.setupReviewState?.setupPlan;
    if (!file || !plan) return file;
    const ids = [
      ...plan.envFiles.map(({ id }) => id),
      ...plan.externalConfigs.map(({ shellRc }) => shellRc?.stagingId),
    ];
    if (ids.includes(file.id)) return file;
    // The machine no longer gets this file, so changes to it can't be saved.
    forgetEditedFile(file);
    return null;
  }

  function readUnsaved(): EditedFile | null {
    const file = readEdited();
    return file && hasChanges(file) ? file : null;
  }
}
