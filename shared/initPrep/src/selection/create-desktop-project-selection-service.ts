/*
 * Connects the folder picker, the sign-in and the remote check to the functions that validate a
 * project folder and list unfinished setups. A picked path goes through the same validation as a
 * typed one. Between validations the service keeps one piece of state, the context of the last
 * one, and hands it back only to the same account and only while requests name their selected
 * repositories. The account is read before a check and again after the remote answer, so that an
 * answer is never used across a change of account.
 */
import type { ForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import type { ProcessProbe } from "@orvane/forgebay-core/is-process-running";
import { type InProgressLocalSetup, listInProgressLocalSetups } from "./in-progress-setups.ts";
import { DEFAULT_SELECTED_AGENTS, type SelectedAgents } from "./remote-preflight.ts";
import { type DesktopProjectAliasValidation, validateDesktopProjectAlias } from "./validate-project-alias.ts";
import {
  type DesktopProjectValidationResult,
  type ProjectDirectoryContext,
  type ProjectDirectoryValidation,
  validateDesktopProjectDirectory,
} from "./validate-project-directory.ts";

export interface FolderPickerOptions {
  buttonLabel: string;
  message: string;
  properties: "openDirectory"[];
  title: string;
}

export interface ProjectSelectionDeps<Window>
  extends Pick<ProjectDirectoryValidation, "activeLocalWorkProvider" | "homeDir" | "remotePreflight" | "userDataPath"> {
  /** Rejects when nobody is signed in. */
  accountScopeProvider?: () => Promise<ForgebayAccountScope | null>;
  /** Shows the folder picker. Resolves to an empty list if the person cancels. */
  pickFiles(parent: Window | null, options: FolderPickerOptions): Promise<string[]>;
  /**
   * Asked anew for each validation. Without it, `DEFAULT_SELECTED_AGENTS` applies.
   */
  selectedAgentsProvider?: () => Promise<SelectedAgents>;
  /** Awaited before git looks at a folder. */
  prepareGit?: () => Promise<void>;
  processProbe?: ProcessProbe;
}

/**
 * Cancelling is kept apart from failing: a folder that was chosen but is unusable gives `canceled:
 * false` with a result that isn't ok.
 */
export type DesktopProjectPick =
  { canceled: true; result: null } | { canceled: false; result: DesktopProjectValidationResult };

export interface DesktopProjectSelectionService<Window> {
  listInProgressSetups(): Promise<InProgressLocalSetup[]>;
  /** Shows no picker if `selectedPath` is given. */
  pickProjectDirectory(pick: { parentWindow: Window | null; selectedPath: string | null }): Promise<DesktopProjectPick>;
  /**
   * Takes unknown input and answers at once, without sign-in or the remote check.
   */
  validateProjectAlias(request: { alias: unknown }): DesktopProjectAliasValidation;
  validateProjectDirectory(request: ProjectDirectoryRequest): Promise<DesktopProjectValidationResult>;
}

export type ProjectDirectoryRequest = Pick<
  ProjectDirectoryValidation,
  "alias" | "selectedPath" | "selectedProjectRootEntryRelPaths" | "selectedRepoRelPaths"
>;

/** Lets a person choose the folder of a project for a new machine. */
export function createDesktopProjectSelectionService<Window>({
  accountScopeProvider = async () => null,
  homeDir,
  pickFiles,
  prepareGit = async () => {},
  processProbe,
  remotePreflight = null,
  selectedAgentsProvider = async () => DEFAULT_SELECTED_AGENTS,
  ...deps
}: ProjectSelectionDeps<Window>): DesktopProjectSelectionService<Window> {
  /** Reused from the last validation while the person changes which repositories are selected. */
  let reusable: { accountKey: string | undefined; context: ProjectDirectoryContext } | null = null;
  return { listInProgressSetups, pickProjectDirectory, validateProjectAlias, validateProjectDirectory };

  async function listInProgressSetups() {
    return listInProgressLocalSetups({ accountScope: await accountScopeProvider(), homeDir, processProbe });
  }

  async function pickProjectDirectory({
    parentWindow,
    selectedPath,
  }: {
    parentWindow: Window | null;
    selectedPath: string | null;
  }): Promise<DesktopProjectPick> {
    // Only null opens the picker. An empty text counts as a given path and goes to validation.
    const path = selectedPath ?? (await showFolderPicker(parentWindow));
    if (path === null) return { canceled: true, result: null };
    // Names no repositories, so each pick starts without the context of an earlier folder.
    return { canceled: false, result: await validateProjectDirectory({ selectedPath: path }) };
  }

  async function showFolderPicker(parentWindow: Window | null): Promise<string | null> {
    const options: FolderPickerOptions = {
      title: "Choose Project Folder",
      message: "Choose a Git repo or a folder containing project repos",
      buttonLabel: "Choose Project",
      properties: ["openDirectory"],
    };
    // Takes the first path only. An empty list falls back to null, which the caller reports as
    // cancelled.
    const [path = null] = await pickFiles(parentWindow, options);
    return path;
  }

  function validateProjectAlias({ alias }: { alias: unknown }) {
    return validateDesktopProjectAlias(alias);
  }

  async function validateProjectDirectory(request: ProjectDirectoryRequest): Promise<DesktopProjectValidationResult> {
    // A request without a selection begins a new choice, so the folder is looked at afresh. An
    // empty list is a selection and keeps the context.
    if ((request.selectedRepoRelPaths ?? null) === null) reusable = null;
    const accountScope = await accountScopeProvider();
    // Fixed here for the whole validation: the remote answer and the kept context are both tied to
    // this key, not to whoever is signed in later. It is undefined without an account.
    const accountKey = accountScope?.accountKey;
    const selectedAgents = await selectedAgentsProvider();
    await prepareGit();
    // The fields after `request` come last so that no request can override them. A null
    // `remotePreflight` is passed on as null, without the wrapper.
    return validateDesktopProjectDirectory({
      ...deps,
      ...request,
      accountScope,
      homeDir,
      processProbe,
      selectedAgents,
      remotePreflight:
        remotePreflight &&
        (async (query) => {
          const answer = await remotePreflight(query);
          // An answer for another account could get this account's local state deleted.
          if ((await accountScopeProvider())?.accountKey === accountKey) return answer;
          // Ends up as the reason in a failed validation result, so callers of
          // `validateProjectDirectory` don't see a rejection.
          throw new Error("The signed-in account changed while the project was checked.");
        }),
      reuse: {
        context: reusable?.accountKey === accountKey ? (reusable?.context ?? null) : null,
        onContext(context) {
          // Stores the key from the start of this validation. If the next one runs under another
          // key, it gets null and builds its own context.
          reusable = { accountKey, context };
        },
      },
    });
  }
}
