import type { RepoIdentity } from "@orvane/init-prep/project/repo-identity";
import { client } from "../client.ts";
import { describeFailure } from "../format.ts";

/** The machine's copy of a file, while the person changes it. */
export interface EditedFile {
  /** The account that the project belongs to. */
  account: string | null;
  repo: RepoIdentity;
  id: string;
  title: string;
  /** The text as the person has typed it. */
  content: string;
  /** The text that the machine would get now. */
  saved: string;
  /** Goes up when the client's text replaces what the person has typed, so that the page makes a new text field. */
  version: number;
  /** Set when the person leaves the project. Resolves when the client has saved or refused the last changes. */
  leaving?: Promise<void>;
}

/** How long `saveEditedFiles` waits for a client that doesn't answer. */
const PATIENCE_MS = 5_000;

/** At most one for each account's project, kept while the person is elsewhere. Only in memory: files hold secrets. */
const files = new Set<EditedFile>();
/** The ids of projects that the client is giving up. Meanwhile, their files can't be changed or saved. */
export const givenUp = new Set<string>();
/** The account that is signed in: the client writes only its files. */
let writer: string | null = null;

export const hasChanges = ({ content, saved }: EditedFile): boolean => content !== saved;

export function findEditedFile({ account, repo }: Pick<EditedFile, "account" | "repo">): EditedFile | null {
  const isWanted = (file: EditedFile) => file.account === account && file.repo.projectId === repo.projectId;
  return [...files].find(isWanted) ?? null;
}

/** Makes this the project's open file, in place of the one before it. */
export function keepEditedFile(file: EditedFile): void {
  forgetEditedFile(findEditedFile(file));
  files.add(file);
  addEventListener("beforeunload", saveEditedFiles);
}

export function forgetEditedFile(file: EditedFile | null): void {
  if (file) files.delete(file);
  // Removed as soon as it isn't needed: with this listener, people can't leave a page that hangs.
  if (files.size === 0) removeEventListener("beforeunload", saveEditedFiles);
}

/** Call it when an account signs out or is switched away from. Other accounts keep their files. */
export function forgetEditedFiles(account: string | null): void {
  for (const file of files) if (file.account === account) forgetEditedFile(file);
}

/** Has the client save the file, with what the person types meanwhile. */
export async function saveEditedFile(file: EditedFile): Promise<void> {
  const { account, id, repo, title } = file;
  try {
    do {
      if (account !== writer) throw new Error("Its account isn't signed in.");
      const { content } = file;
      await client.desktopInit!.writeEnvStaging({ repo, envFileId: id, content });
      file.saved = content;
    } while (hasChanges(file));
  } catch (error) {
    throw new Error(`Your changes to ${title} of ${repo.alias} aren't saved yet. ${describeFailure(error)}`);
  }
}

/** Has the client save the signed-in account's changes. Returns a message if the client refuses or doesn't answer. */
export function saveEditedFiles(): Promise<string | null> {
  const isWanted = (file: EditedFile) => file.account === writer && !givenUp.has(file.repo.projectId);
  const changed = [...files].filter((file) => isWanted(file) && hasChanges(file));
  const saving = Promise.all(changed.map(saveEditedFile)).then(() => null, describeFailure);
  const silence = Promise.withResolvers<string>();
  const patience = setTimeout(silence.resolve, PATIENCE_MS, "Your last changes to a project's files aren't saved yet.");
  return Promise.race([saving, silence.promise]).finally(() => clearTimeout(patience));
}

export function setWriter(account: string | null): void {
  writer = account;
}
