import type { RepoIdentity } from "@orvane/init-prep/project/repo-identity";
import type { ProjectPreview } from "@orvane/init-prep/selection/project-preview";
import type { DesktopProjectValidationResult } from "@orvane/init-prep/selection/validate-project-directory";
import { client } from "../client.ts";
import { describeFailure } from "../format.ts";
import { findEditedFile, forgetEditedFile, givenUp, setWriter } from "../project-setup/edited-files.ts";
import { forgetReviewChoices } from "../project-setup/review-choices.ts";
import type { Actions, PageState } from "../state.ts";
import { findMachine } from "./find-machine.ts";
import { findObstacle, hasBegun } from "./find-obstacle.ts";
import { findViewer } from "./find-viewer.ts";
import type { Choice, NewProjectActions, NewProjectState, Preview, Step } from "./new-project-state.ts";
import { newProjectView } from "./new-project-view.ts";

/** Waits for an answer. Throws if the person has gone on to something else meanwhile, which ends the work. */
type Wait = <Answer>(answer: Promise<Answer>) => Promise<Answer>;

type PreviewedProject = Extract<DesktopProjectValidationResult, { project: ProjectPreview }>;

/** How long to wait before looking at the folder again, as people may still be typing the name. */
const CHECK_DELAY_MS = 400;

/**
 * Takes a project from its folder to the point where the client prepares it for a machine. Also resumes projects that
 * were begun, or gives them up.
 */
export function createNewProject(page: PageState, onChange: () => void) {
  const desktopInit = client.desktopInit!;
  const desktopOnboarding = client.desktopOnboarding!;
  const state: NewProjectState = {
    step: { kind: "choose" },
    typedPath: "",
    begun: null,
    problem: null,
    isBusy: false,
  };
  let turn = 0;
  let lastLook: Promise<unknown> | null = null;
  let { route } = page;
  let viewer = findViewer(page);

  const steps: NewProjectActions = {
    type(path) {
      state.typedPath = path;
      steps.look(path.trim().replace(/^~(?=\/|$)/, page.overview?.homeDir ?? "~"));
    },
    pick: () =>
      run(async (wait) => {
        show({ kind: "look", path: null });
        const { canceled, result } = await wait(desktopOnboarding.pickProjectDirectory());
        if (canceled) startOver();
        else await open(result, wait);
      }),
    look: (path) =>
      run(async (wait) => {
        show({ kind: "look", path });
        await open(await wait(desktopOnboarding.validateProjectDirectory({ selectedPath: path })), wait);
      }),
    choose: (change) =>
      run(async (wait) => {
        const choice = { ...readPreview().choice, ...change };
        show({ ...readPreview(), choice });
        const { error } = await wait(desktopOnboarding.validateProjectAlias(choice.name));
        if (error || change.name !== undefined) changeState({ problem: error && { ...error, isAboutName: true } });
        if (error) return;
        // One look at a time: in a big folder each takes a while.
        await wait(Promise.allSettled([lastLook, new Promise((resolve) => setTimeout(resolve, CHECK_DELAY_MS))]));
        await open(await wait(lookAgain()), wait);
      }),
    begin: () =>
      run(async (wait) => {
        changeState({ isBusy: true, problem: null });
        await open(await wait(lookAgain()), wait);
        if (state.step.kind !== "preview" || state.problem) return;
        const { choice, repo } = state.step;
        const agents = page.overview?.viewer?.agents ?? [];
        const snapshot = await wait(
          desktopInit.initializeLocalPrep({
            ...buildSelection(choice),
            repo,
            copyLocalChanges: choice.takesChanges,
            selectedAgents: { codex: agents.includes("codex"), claudeCode: agents.includes("claude") },
          }),
        );
        show({ kind: "begun", snapshot });
      }),
    goOn: (repo) =>
      runWithoutMachine(repo, async (wait) => {
        changeState({ isBusy: true, problem: null });
        show({ kind: "begun", snapshot: await wait(desktopInit.getLocalPrepSnapshot({ repo })) });
      }),
    giveUp: (repo) => runWithoutMachine(repo, () => giveUp(repo)),
    startOver,
  };
  return { follow, view: (_page: PageState, actions: Actions) => newProjectView(state, steps, page, actions) };

  /** Call it after each change of the page: the person may have gone elsewhere, or switched accounts. */
  function follow(): void {
    const isOther = findViewer(page) !== viewer;
    // Keeps a folder that the person chose before the service had said who is signed in.
    const goesOn = viewer === null && ["look", "preview"].includes(state.step.kind);
    const isAskedFor = page.route !== route && page.route.view === "new-project";
    const isAskedAgain = isAskedFor && route.view === "new-project";
    ({ route } = page);
    viewer = findViewer(page);
    setWriter(viewer);
    if (isOther) state.begun = null;
    if ((isOther && !goesOn) || isAskedAgain || (isAskedFor && state.step.kind === "choose")) startOver();
    else if (isAskedFor && state.step.kind === "begun") void leaveEnded(state.step);
  }

  /** Leaves a project that is no longer in progress: its machine may be ready by now, or deleted again. */
  async function leaveEnded(step: Extract<Step, { kind: "begun" }>): Promise<void> {
    const begun = await desktopOnboarding.listInProgressSetups().catch(() => null);
    const isEnded = begun?.every(({ repo }) => repo.projectId !== step.snapshot.repo.projectId);
    if (isEnded && state.step === step) startOver();
  }

  /** Gives up a project with all that was chosen and typed for it. The person may be elsewhere by the end. */
  async function giveUp(repo: RepoIdentity): Promise<void> {
    const { projectId } = repo;
    const account = viewer;
    givenUp.add(projectId);
    changeState({ isBusy: true, problem: null });
    try {
      await desktopInit.destroyLocalState({ repo });
      forgetReviewChoices({ account, projectId });
      forgetEditedFile(findEditedFile({ account, repo }));
    } finally {
      givenUp.delete(projectId);
      onChange();
    }
    if (account !== viewer) return;
    if (state.step.kind === "begun" && state.step.snapshot.repo.projectId === projectId) {
      startOver();
      return;
    }
    // Loads the list again: the one that is shown, or is just being loaded, may still have the project.
    const begun = await desktopOnboarding.listInProgressSetups();
    if (account === viewer) changeState({ begun });
  }

  function startOver(): void {
    show({ kind: "choose" });
    changeState({ problem: null });
    void run(async (wait) => {
      // Local projects belong to an account: the client refuses to list them for nobody.
      if (page.overview?.viewer) changeState({ begun: await wait(desktopOnboarding.listInProgressSetups()) });
    });
  }

  async function open(result: DesktopProjectValidationResult, wait: Wait): Promise<void> {
    if (result.ok && hasBegun(result)) {
      show({ kind: "begun", snapshot: await wait(desktopInit.getLocalPrepSnapshot(result)) });
      return;
    }
    const path = state.step.kind === "preview" ? state.step.project.projectRoot : result.repo?.repoRoot;
    const problem = findObstacle(result, result.ok ? await wait(desktopOnboarding.listInProgressSetups()) : []);
    if ("project" in result) show(buildPreview(result, state.step));
    else if (state.step.kind === "look") show({ kind: "choose" });
    const canRetry = path && !problem?.isAboutName;
    changeState({ problem: problem && { ...problem, ...(canRetry && { retry: () => steps.look(path) }) } });
  }

  function lookAgain(): Promise<DesktopProjectValidationResult> {
    const { choice, project } = readPreview();
    const look = desktopOnboarding.validateProjectDirectory({
      ...buildSelection(choice),
      alias: choice.name,
      selectedPath: project.projectRoot,
    });
    lastLook = look;
    return look;
  }

  function readPreview(): Preview {
    if (state.step.kind !== "preview") throw new Error("No folder is shown.");
    return state.step;
  }

  /**
   * Refuses if the project has a machine, even one made by another client: giving up the project would delete that
   * machine with its commits.
   */
  function runWithoutMachine(repo: RepoIdentity, work: (wait: Wait) => Promise<void>): Promise<void> {
    return run(async (wait) => {
      const machine = findMachine(page, repo);
      if (!machine) await work(wait);
      else changeState({ problem: { message: "This project has a machine already.", machine: machine.alias } });
    });
  }

  /** Runs what the person asked for last, and gives up whatever they asked for before. */
  async function run(work: (wait: Wait) => Promise<void>): Promise<void> {
    const mine = ++turn;
    const isLast = () => mine === turn;
    changeState({ isBusy: false });
    try {
      await work(async (answer) => {
        const value = await answer;
        if (!isLast()) throw new Error("Nobody waits for this any more.");
        return value;
      });
    } catch (error) {
      if (!isLast()) return;
      if (state.step.kind === "look") show({ kind: "choose" });
      const answer = describeFailure(error);
      const words = page.online ? { message: answer } : { message: "The service can't be reached.", detail: answer };
      const retry = () => {
        changeState({ problem: null });
        return run(work);
      };
      changeState({ problem: { ...words, retry } });
    }
    if (isLast()) changeState({ isBusy: false });
  }

  function show(step: Step): void {
    const isNew = step.kind !== state.step.kind;
    // If a typed path leads nowhere, its field gets the focus, so that the person can correct it.
    const isTypedAgain = step.kind === "choose" && state.step.kind === "look" && state.step.path !== null;
    changeState({ step, ...(isNew && { problem: null }), ...(step.kind === "begun" && { typedPath: "" }) });
    // A new step gets the focus, for people who use the keyboard or a screen reader.
    if (!isNew) return;
    // Focuses right after the rendering: a moment later, people may be typing already.
    queueMicrotask(() => {
      const place = document.querySelector<HTMLElement>(isTypedAgain ? "#path" : ".new-project h1");
      place?.focus();
      if (place instanceof HTMLInputElement) place.select();
      // In a low window, focusing the field can scroll the problem out of sight.
      document.querySelector(".new-project .problem")?.scrollIntoView({ block: "nearest" });
    });
  }

  function changeState(change: Partial<NewProjectState>): void {
    Object.assign(state, change);
    onChange();
  }
}

function buildPreview(result: PreviewedProject, before: Step): Preview {
  const { project, repo } = result;
  const known = before.kind === "preview" ? before : null;
  return {
    kind: "preview",
    project,
    repo,
    dirtyWorktree: result.ok ? result.dirtyWorktree : (known?.dirtyWorktree ?? null),
    choice: known?.choice ?? {
      name: repo.alias,
      repos: project.selectedRepoRelPaths,
      rootEntries: project.selectedProjectRootEntryRelPaths,
      takesChanges: true,
    },
  };
}

function buildSelection({ repos, rootEntries }: Choice) {
  return { selectedRepoRelPaths: repos, selectedProjectRootEntryRelPaths: rootEntries };
}
