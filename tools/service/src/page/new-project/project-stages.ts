/*
 * Runs the page of one begun project, which keeps its own state and draws itself. Snapshots come
 * by subscription or as answers to requests, and both go through `take`, which keeps the latest
 * usable one and calls `draw`. `draw` has `findPlace` decide between scans, review, bundle and
 * machine, and `showPlace` build that content. The helpers for files, scans, bundle and job get
 * the same `readSnapshot` and `askClient`. The function that `showSetup` returns must run when the
 * page goes, or the subscription and the job's follower would go on.
 */
import type { RepoIdentity } from "@orvane/init-prep/project/repo-identity";
import type { AnyLocalPrepSnapshot, DesktopLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import type { RedactedLocalPrepError } from "@orvane/init-prep/state/redacted-error";
import { client } from "../client.ts";
import { type Child, el, show } from "../dom.ts";
import { defineForeignElement } from "../foreign-element.ts";
import { describeFailure } from "../format.ts";
import { type Problem, problemPanel } from "../problem-panel.ts";
import { bundleView } from "../project-bundle/bundle-view.ts";
import { createBundleActions } from "../project-bundle/create-bundle-actions.ts";
import { createInitJobFollower } from "../project-bundle/follow-init-job.ts";
import { machineView } from "../project-bundle/machine-view.ts";
import { projectChoices } from "../project-choices/project-choices.ts";
import { createFileActions } from "../project-setup/create-file-actions.ts";
import { createScanActions } from "../project-setup/create-scan-actions.ts";
import { hasBundle } from "../project-setup/has-bundle.ts";
import { isOnItsWay } from "../project-setup/is-on-its-way.ts";
import { createReviewChoices, type ReviewChoiceActions } from "../project-setup/review-choices.ts";
import { reviewView } from "../project-setup/review-view.ts";
import { scansView } from "../project-setup/scans-view.ts";
import type { Actions } from "../state.ts";
import { leaveToPage } from "./unseen-setups.ts";
import { untrackedFiles } from "./untracked-files.ts";

interface Surroundings extends Pick<Actions, "ask" | "go" | "tell"> {
  repo: RepoIdentity;
  account: string | null;
}

const createSetup = defineForeignElement("project-setup", showSetup);

/** Shows a project's way to its machine: scans, the review of their findings, the bundle, the machine's setup. */
export function projectStages(surroundings: Surroundings): Child {
  return createSetup(surroundings.repo.projectId, surroundings);
}

function showSetup(target: Element, { account, ask, go, repo, tell }: Surroundings): () => void {
  const desktopInit = client.desktopInit!;
  let snapshot: DesktopLocalPrepSnapshot | null = null;
  let isGivenUp = false;
  let failure: string | null = null;
  // Stays null until a snapshot has been drawn, so opening the page doesn't count as a change of
  // place and moves no focus.
  let lastPlace: Place | null = null;
  // `readSnapshot` hides that there may be no snapshot yet: its result is null until `take` has
  // stored one. Helpers may keep the function, but should read only after that.
  const project = { repo, readSnapshot: () => snapshot!, ask: askClient };
  const choices = createReviewChoices({ account, projectId: repo.projectId }, draw);
  const bundle = createBundleActions({ ...project, choices, onChange: draw });
  const initJob = createInitJobFollower({ ...project, onChange: draw });
  const files = createFileActions({ ...project, account, onChange: draw, tell });
  const scans = createScanActions(project);
  // Stops the background following in unseen-setups.ts, so that it doesn't follow the job
  // alongside this page. Calling `leavePage` starts it again, unless another entry has replaced
  // this page's in the meantime.
  const leavePage = leaveToPage(repo);
  let isLeft = false;
  let stopFollowing = () => {};
  draw();
  void files.whenLeft().then(() => {
    if (isLeft) return;
    // Subscribes only once the last visit's changes are saved: the page shows the project as soon as it has a snapshot,
    // and subscribing brings the latest one at once.
    stopFollowing = desktopInit.subscribeLocalPrepSnapshot(take, { projectId: repo.projectId });
    void askClient(() => desktopInit.getLocalPrepSnapshot({ repo }));
  });
  // `isLeft` comes first: from then on `take` drops late snapshots, and a pending `whenLeft` no
  // longer subscribes. The page's own follower stops before `leavePage` starts the one in the
  // background, so the two don't overlap.
  return () => {
    isLeft = true;
    stopFollowing();
    initJob.stop();
    leavePage();
    void files.leave();
  };

  function take(next: AnyLocalPrepSnapshot): void {
    if (isLeft) return;
    // A snapshot that isn't on its way only sets this flag. The stored one stays as it was, so the
    // helpers don't get a snapshot of the other type. A later one that is on its way clears the
    // flag.
    isGivenUp = !isOnItsWay(next);
    if (isOnItsWay(next)) {
      snapshot = next;
      files.follow();
      initJob.follow();
    }
    draw();
  }

  // Clears the last failure and draws before it waits, so an old message doesn't stand beside a
  // new attempt. If the request's promise rejects, the error becomes `failure` and shows until the
  // next request.
  async function askClient(request: () => Promise<AnyLocalPrepSnapshot>): Promise<void> {
    failure = null;
    const answer = request();
    draw();
    try {
      take(await answer);
    } catch (error) {
      failure = describeFailure(error);
      draw();
    }
  }

  function draw(): void {
    // A failure takes precedence over the text about giving up, and that over the waiting text.
    // Past this point, `snapshot` is set.
    if (!snapshot || isGivenUp) {
      const message = failure ?? (isGivenUp && "The project is being given up.");
      const waiting = el("p", { class: "waiting-text", role: "status" }, "Opening the project…");
      show(target, el("div", { class: "sheet-content" }, message || waiting));
      return;
    }
    const { latestError, scanState, warnings } = snapshot;
    const place = findPlace(snapshot);
    const { content, footer } = showPlace(snapshot, place);
    // A failed scan's own entry already shows its error.
    const isKnown = Object.values(scanState).some(({ error }) => error?.message === latestError?.message);
    // There is room for one problem, and a failed request goes before the snapshot's error.
    // Without a `latestError`, `isKnown` may be true, as it then compares undefined with
    // undefined, but the result is empty either way.
    const problem = failure ? { message: failure } : latestError && !isKnown && describeProblem(latestError);
    show(
      target,
      el(
        "div",
        { class: "sheet-content", "data-key": place },
        // Hides the warnings at the end: their advice helps only as long as people can make another bundle.
        initJob.readJob()?.phase !== "complete" &&
          warnings.map(({ message, title }) => el("p", {}, el("strong", {}, `${title}.`), ` ${message}`)),
        content,
        place === "review" && [projectChoices(repo, { ask }), filesOutsideGit(snapshot, choices)],
      ),
      (problem || footer) && el("footer", { class: "preview-end" }, problem && problemPanel(problem, { go }), footer),
    );
    // True when going from "scans" to "review", for example, but not when a new snapshot redraws
    // the same place. So selection and focus stay put during updates.
    const isNew = lastPlace !== null && place !== lastPlace;
    // Clears the selection. Its text is gone, so it would spread over the new content.
    if (isNew) getSelection()?.empty();
    // The button that had the focus is gone, so the title gets it.
    if (isNew && document.activeElement === document.body)
      document.querySelector<HTMLElement>(".new-project h1")?.focus();
    lastPlace = place;
  }

  function findPlace(snapshot: DesktopLocalPrepSnapshot): Place {
    // The review opens when all scans have ended once.
    if (snapshot.approvals.env_files.status !== "needs_review") return "scans";
    // Has to come before the check of the bundle: once a job is followed, neither an open bundle
    // nor an unsaved file leads away from the machine.
    if (initJob.isFollowing()) return "machine";
    const isBundleOpen = hasBundle(snapshot, choices.read()) && !bundle.isAtReview();
    // Goes back to the review if the person changed a file while the client began the bundle, which lacks that change.
    return isBundleOpen && !files.readUnsaved() ? "bundle" : "review";
  }

  // Each view returns its content and footer apart, because `draw` puts the footer next to the
  // problem, outside the content. A new place needs a case here.
  function showPlace(snapshot: DesktopLocalPrepSnapshot, place: Place): { content: Child; footer: Child } {
    switch (place) {
      case "scans":
        return scansView(snapshot, scans);
      case "review":
        return reviewView(snapshot, { bundle, choices, files, scans });
      case "bundle":
        return bundleView(snapshot, bundle);
      case "machine":
        return machineView(snapshot, { ask, bundle, go, initJob });
    }
  }
}

type Place = "scans" | "review" | "bundle" | "machine";

/**
 * Prefers the client's own text for people, then the sentence about databases, then a description
 * of the raw message. The detail joins the failed dumps, such as "orders: Timed out. users: No
 * access."
 */
function describeProblem({ databaseDumpFailures, message, userMessage }: RedactedLocalPrepError): Problem {
  return {
    message: userMessage ?? (databaseDumpFailures ? "A database can't be copied." : describeFailure(message)),
    detail: databaseDumpFailures?.map((failure) => `${failure.label}: ${failure.userMessage}`).join(" "),
  };
}

function filesOutsideGit({ dirtyWorktree, repo }: DesktopLocalPrepSnapshot, choices: ReviewChoiceActions): Child {
  // Only an explicit false counts as left out. If `dirtyWorktree` is missing, the files are shown
  // as travelling.
  const isLeftOut = dirtyWorktree?.copyLocalChanges === false;
  // Passing null for the choices makes `tickBoxes` in untracked-files.ts clear and disable the
  // boxes, which fits the text above them.
  return [
    el(
      "section",
      {},
      el("h2", {}, "Files that git leaves alone"),
      el(
        "p",
        {},
        isLeftOut
          ? "They stay on this computer, as you left out what isn't committed."
          : "They travel too, but for those that you untick here or above.",
      ),
    ),
    untrackedFiles(repo, isLeftOut ? null : choices),
  ];
}
