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

/** A year of work leaves thousands of conversations. */
const CONVERSATIONS_AT_ONCE = 20;

type Surroundings = Pick<Actions, "ask"> & { repo: RepoIdentity };

const createChoices = defineForeignElement("project-choices", showChoices);

/** What of this computer travels along with a project, for the person to decide. */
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
  const settings = createLatestChoice((selection) =>
    desktopInit.setAgentConfigSelection({ repo, selection }).then(take),
  );
  const threads = createLatestChoice((selection) =>
    desktopInit.setAgentThreadImportSelection({ repo, selection }).then(take),
  );
  const stop = desktopInit.subscribeLocalPrepSnapshot(take, { projectId: repo.projectId });
  void attempt(() => desktopInit.getLocalPrepSnapshot({ repo }).then(take));
  return stop;

  function take(next: AnyLocalPrepSnapshot): void {
    if (isOnItsWay(next)) snapshot = next;
    draw();
  }

  async function attempt(work: () => Promise<unknown>): Promise<void> {
    failure = null;
    const running = work();
    draw();
    await running.catch((error) => {
      failure = describeFailure(error);
    });
    draw();
  }

  /** For what takes a while: nothing else of this kind begins meanwhile. */
  async function attemptAlone(work: () => Promise<AnyLocalPrepSnapshot>): Promise<void> {
    if (isBusy) return draw();
    isBusy = true;
    await attempt(async () => {
      try {
        take(await work());
      } finally {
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
    // A look that failed has found nothing, which doesn't mean that there is nothing. The project's warnings tell of it.
    const hasFailed = (look: string) => warnings.some(({ code }) => code === `desktop_agent_${look}_scan_failed`);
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
            conversationLimit += CONVERSATIONS_AT_ONCE;
            draw();
          },
        }),
    ];
  }

  /** The client may have ended in the middle of it. */
  function lookAgain(): void {
    void attemptAlone(() => desktopInit.skipLocalPrepScans({ repo }));
  }

  function chooseSigning(mode: GitSigningMode): void {
    const choose = () =>
      attemptAlone(() => {
        wantedMode = mode;
        return desktopInit.setGitSigningSetup({ repo, mode, copyConfirmed: mode === "copy" });
      });
    if (mode !== "copy") return void choose();
    // Until the person has confirmed it, the earlier choice stands.
    draw();
    ask({
      title: "Copy your private key?",
      text: "Whoever controls the machine can sign as you with it. A new key can be withdrawn without changing yours.",
      verb: "Copy it",
      act: choose,
    });
  }
}
