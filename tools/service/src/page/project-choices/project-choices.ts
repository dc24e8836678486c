/*
 * Shows for one project how its commits are to be signed, which agent settings and conversations
 * travel, and a prompt to look again while something is incomplete. The state lives in the
 * variables of `showChoices`, and `draw` rebuilds the view from them after each change. Snapshots
 * arrive from the client's subscription and as answers to requests, both by way of `take`.
 * Settings and conversations can be changed again while an earlier change is being sent, whereas
 * signing, registrations and new looks share `isBusy` and run one at a time.
 */
import type { GitSigningMode } from "@orvane/init-prep/git-access/git-signing-plan";
import type { RepoIdentity } from "@orvane/init-prep/project/repo-identity";
import type { AnyLocalPrepSnapshot, DesktopLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import { client } from "../client.ts";
import { type Child, el, show } from "../dom.ts";
import { defineForeignElement } from "../foreign-element.ts";
import { describeFailure } from "../format.ts";
import { isOnItsWay } from "../project-setup/is-on-its-way.ts";
import type { Actions } from "../state.ts";
import { agentSettings } from "./agent-settings.ts";
import { conversations } from "./conversations.ts";
import { createLatestChoice } from "./create-latest-choice.ts";
import { publicKeys } from "./public-keys.ts";
import { signedCommits } from "./signed-commits.ts";

/** How many conversations are listed at first: a year of work leaves thousands. */
const CONVERSATIONS_AT_ONCE = 20;

type Surroundings = Pick<Actions, "ask"> & { repo: RepoIdentity };

const createChoices = defineForeignElement("project-choices", showChoices);

/** Lets the person decide what else on this computer travels along with a project. */
export function projectChoices(repo: RepoIdentity, { ask }: Pick<Actions, "ask">): Child {
  return createChoices(repo.projectId, { ask, repo });
}

function showChoices(target: Element, { ask, repo }: Surroundings): () => void {
  const desktopInit = client.desktopInit!;
  let snapshot: DesktopLocalPrepSnapshot | null = null;
  let failure: string | null = null;
  let isBusy = false;
  let wantedMode: GitSigningMode | null = null;
  let conversationLimit = CONVERSATIONS_AT_ONCE;
  // `take` stores the client's answer before the helper drops the wanted selection, so `read`
  // finds that answer when it turns back to the snapshot.
  const settings = createLatestChoice((selection) =>
    desktopInit.setAgentConfigSelection({ repo, selection }).then(take),
  );
  const threads = createLatestChoice((selection) =>
    desktopInit.setAgentThreadImportSelection({ repo, selection }).then(take),
  );
  // Subscribes before the first read, so that a change during the read is told as well.
  const stop = desktopInit.subscribeLocalPrepSnapshot(take, { projectId: repo.projectId });
  void attempt(() => desktopInit.getLocalPrepSnapshot({ repo }).then(take));
  return stop;

  function take(next: AnyLocalPrepSnapshot): void {
    // A snapshot that doesn't pass leaves the earlier one on show.
    if (isOnItsWay(next)) snapshot = next;
    draw();
  }

  async function attempt(work: () => Promise<unknown>): Promise<void> {
    failure = null;
    // Starts the work before drawing: a new selection or signing mode is set before the work first
    // waits, so the draw below already shows it.
    const running = work();
    draw();
    await running.catch((error) => {
      failure = describeFailure(error);
    });
    draw();
  }

  /** Runs work that takes a while, and ignores further requests until it has ended. */
  async function attemptAlone(work: () => Promise<AnyLocalPrepSnapshot>): Promise<void> {
    // Drawing again puts back a radio button that the browser has already moved, as the ignored
    // request changes nothing.
    if (isBusy) return draw();
    isBusy = true;
    await attempt(async () => {
      try {
        take(await work());
      } finally {
        // Both are reset on success and on failure, before the last draw in `attempt`. The draw in
        // `take` still shows the work as running.
        isBusy = false;
        wantedMode = null;
      }
    });
  }

  function draw(): void {
    show(target, failure && el("p", { class: "failed", role: "alert" }, failure), snapshot && drawSnapshot(snapshot));
  }

  function drawSnapshot(found: DesktopLocalPrepSnapshot): Child {
    const { agentConfig, agentThreadHistory, gitSigningSetup, warnings } = found;
    // A scan that failed looks like one that found nothing. Only the project's warnings tell them apart.
    const hasFailed = (look: string) => warnings.some(({ code }) => code === `desktop_agent_${look}_scan_failed`);
    // With the warning `desktop_agent_config_scan_failed`, for example, this is false even if
    // `agentConfig` holds an empty list: the prompt appears, and the settings are left out.
    const isComplete =
      agentConfig && agentThreadHistory && gitSigningSetup && !hasFailed("config") && !hasFailed("thread");
    return [
      !isComplete &&
        el(
          "section",
          { class: "next-step" },
          el(
            "p",
            { role: "status" },
            isBusy ? "Looking on this computer…" : "Not all that can travel along has been looked for.",
          ),
          el("button", { disabled: isBusy, onclick: lookAgain }, "Look for it"),
        ),
      gitSigningSetup && [
        signedCommits(gitSigningSetup, wantedMode, chooseSigning),
        publicKeys(gitSigningSetup.publicKeys, isBusy, ({ fingerprint, format, host }) =>
          attemptAlone(() =>
            desktopInit.recordGitSigningHostVerification({ repo, format, host, publicKeyFingerprint: fingerprint }),
          ),
        ),
      ],
      agentConfig &&
        !hasFailed("config") &&
        agentSettings(agentConfig, settings.read(found.agentConfigSelection), (selection) =>
          attempt(() => settings.choose(selection)),
        ),
      agentThreadHistory &&
        !hasFailed("thread") &&
        conversations(agentThreadHistory, threads.read(found.agentThreadHistorySelection), conversationLimit, {
          onChoose: (selection) => attempt(() => threads.choose(selection)),
          onShowMore: () => {
            // The limit goes from 20 to 40 and so on, and outlasts new snapshots because it isn't
            // part of them.
            conversationLimit += CONVERSATIONS_AT_ONCE;
            draw();
          },
        }),
    ];
  }

  /** Looks again for what can travel along: the client may have quit before it had found everything. */
  function lookAgain(): void {
    void attemptAlone(() => desktopInit.skipLocalPrepScans({ repo }));
  }

  function chooseSigning(mode: GitSigningMode): void {
    const choose = () =>
      attemptAlone(() => {
        // Set only once the work really starts. Were it set earlier, a click during other work
        // would show a mode that nobody is setting up.
        wantedMode = mode;
        return desktopInit.setGitSigningSetup({ repo, mode, copyConfirmed: mode === "copy" });
      });
    // Only a copy needs the question. The other modes start at once, so `copyConfirmed` is true
    // only after the person has agreed.
    if (mode !== "copy") return void choose();
    // Shows the earlier choice until the person has confirmed the new one.
    draw();
    ask({
      title: "Copy your private key?",
      text: "Whoever controls the machine can sign as you with it. A new key can be withdrawn without changing yours.",
      verb: "Copy it",
      act: choose,
    });
  }
}
