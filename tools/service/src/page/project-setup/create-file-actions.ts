import { client } from "../client.ts";
import type { ProjectRequests } from "./create-scan-actions.ts";

/** The machine's copy of a file, while the person changes it. */
export interface EditedFile {
  id: string;
  title: string;
  /** As the person has typed it. */
  content: string;
  /** As the machine would get it now. */
  saved: string;
  /** Counts what the client has sent for it: the person's typing isn't drawn over with anything older. */
  version: number;
}

export type FileActions = ReturnType<typeof createFileActions>;

/** What people can do about the setup files that a machine gets. */
export function createFileActions({ ask, onChange, readSnapshot, repo }: ProjectRequests & { onChange(): void }) {
  const desktopInit = client.desktopInit!;
  let edited: EditedFile | null = null;
  /** For requests after which the project is as it was. */
  const askAside = (request: () => Promise<unknown>) => ask(() => request().then(readSnapshot));
  const open = (file: Pick<EditedFile, "id" | "title">, request: typeof desktopInit.readEnvStaging) =>
    askAside(async () => {
      const { content } = await request({ repo, envFileId: file.id });
      edited = { id: file.id, title: file.title, content, saved: content, version: (edited?.version ?? 0) + 1 };
    });
  return {
    readEdited: () => edited,
    type(content: string): void {
      edited!.content = content;
      onChange();
    },
    add: () =>
      ask(async () => {
        const answer = await desktopInit.addEnvFile({ repo });
        return "cancelled" in answer ? readSnapshot() : answer;
      }),
    remove: (envFileId: string) => ask(() => desktopInit.removeEnvFile({ repo, envFileId })),
    edit: (file: Pick<EditedFile, "id" | "title">) => open(file, desktopInit.readEnvStaging),
    reset: (file: EditedFile) => open(file, desktopInit.resetEnvStaging),
    save: ({ content, id }: EditedFile) =>
      askAside(async () => {
        await desktopInit.writeEnvStaging({ repo, envFileId: id, content });
        edited = null;
      }),
    close: () =>
      askAside(async () => {
        edited = null;
      }),
  };
}
