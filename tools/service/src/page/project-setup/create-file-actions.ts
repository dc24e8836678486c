import type { ProjectRequests } from "./create-scan-actions.ts";
import { localSetup } from "./local-setup.ts";

/** The machine's copy of a file, while the person changes it. */
export interface EditedFile {
  id: string;
  title: string;
  content: string;
  /** Counts what the client has sent for it: the person's typing isn't drawn over with anything older. */
  version: number;
}

export type FileActions = ReturnType<typeof createFileActions>;

/** What people can do about the setup files that a machine gets. */
export function createFileActions({ ask, readSnapshot, repo }: ProjectRequests) {
  let edited: EditedFile | null = null;
  /** For requests after which the project is as it was. */
  const askAside = (request: () => Promise<unknown>) => ask(() => request().then(readSnapshot));
  const open = (file: Pick<EditedFile, "id" | "title">, request: typeof localSetup.readFile) =>
    askAside(async () => {
      const { content } = await request({ repo, envFileId: file.id });
      edited = { id: file.id, title: file.title, content, version: (edited?.version ?? 0) + 1 };
    });
  return {
    readEdited: () => edited,
    add: () =>
      ask(async () => {
        const answer = await localSetup.addFile({ repo });
        return "cancelled" in answer ? readSnapshot() : answer;
      }),
    remove: (envFileId: string) => ask(() => localSetup.removeFile({ repo, envFileId })),
    edit: (file: Pick<EditedFile, "id" | "title">) => open(file, localSetup.readFile),
    reset: (file: EditedFile) => open(file, localSetup.resetFile),
    save: ({ id }: EditedFile, content: string) =>
      askAside(async () => {
        await localSetup.writeFile({ repo, envFileId: id, content });
        edited = null;
      }),
    close: () =>
      askAside(async () => {
        edited = null;
      }),
  };
}
