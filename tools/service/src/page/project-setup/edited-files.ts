import type { RepoIdentity } from "@orvane/init-prep/project/repo-identity";
import { client } from "../client.ts";
import { describeFailure } from "../format.ts";

/** The machine's copy of a file, while the person changes it. */
export interface EditedFile {
  /** Whose project it is. */
  account: string | null;
  repo: RepoIdentity;
  id: string;
  title: string;
  /** As the person has typed it. */
  content: string;
  /** As the machine would get it now. */
  saved: string;
  /** Counts what the client has sent for it: the person's typing isn't drawn over with anything older. */
  version: number;
  /** Ends when the client has what the person left there, or has refused it. */
  leaving?: Promise<void>;
}

/** People who leave don't wait longer for a client that is silent. */
const PATIENCE_MS = 5_000;

/** One of each project, also while the person is elsewhere. There are secrets in them, so only memory holds them. */
const files = new Set<EditedFile>();
/** Projects that the client is giving up, by their ids. Until it has, nobody changes their files or has them saved. */
export const givenUp = new Set<string>();
/** The client writes for whoever is signed in. */
let writer: string | null = null;

export const hasChanges = ({ content, saved }: EditedFile): boolean => content !== saved;

export function findEditedFile({ account, repo }: Pick<EditedFile, "account" | "repo">): EditedFile | null {
  const isWanted = (file: EditedFile) => file.account === account && file.repo.projectId === repo.projectId;
  return [...files].find(isWanted) ?? null;
}

/** Opens one in place of the project's last. */
export function keepEditedFile(file: EditedFile): void {
  forgetEditedFile(findEditedFile(file));
  files.add(file);
  addEventListener("beforeunload", saveEditedFiles);
}

export function forgetEditedFile(file: EditedFile | null): void {
  if (file) files.delete(file);
  // Nobody can leave a page that listens and hangs.
  if (files.size === 0) removeEventListener("beforeunload", saveEditedFiles);
}

/** Those of somebody who leaves; others may come back to theirs. */
export function forgetEditedFiles(account: string | null): void {
  for (const file of files) if (file.account === account) forgetEditedFile(file);
}

/** Has the client write it, with what the person types meanwhile. */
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

/** Has the client write all that the person at the page has changed. Gives what people read when it can't, or is silent. */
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
