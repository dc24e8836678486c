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
  /** For people who have left the project. */
  tell(notice: string): void;
}

/** What people can do about the setup files that a machine gets. */
export function createFileActions({ account, ask, onChange, readSnapshot, repo, tell }: FileActionDeps) {
  const desktopInit = client.desktopInit!;
  const project = { account, repo };
  let lastReview: string | undefined;
  /** For requests after which the project is as it was. */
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
    /** Call it with each snapshot: scans copy the files anew. */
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
    /** For a person who goes elsewhere. */
    leave(): Promise<void> {
      const file = readEdited();
      const leaving = saveLeft(file);
      if (file) file.leaving = leaving;
      return leaving;
    },
    /** For one who comes back: until the client has taken or refused what they left, cancelling it would be too late. */
    whenLeft: async () => findEditedFile(project)?.leaving,
  };

  async function readAgain(file: EditedFile): Promise<void> {
    const { content } = await desktopInit.readEnvStaging({ repo, envFileId: file.id });
    const isTheirs = hasChanges(file);
    file.saved = content;
    if (isTheirs || readEdited() !== file) return;
    file.content = content;
    // Another field would take the keyboard away.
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
    // Nobody can save what the machine no longer gets.
    forgetEditedFile(file);
    return null;
  }

  function readUnsaved(): EditedFile | null {
    const file = readEdited();
    return file && hasChanges(file) ? file : null;
  }
}
