/*
 * Draws the making of the machine from the job that the follower last read, as content and footer.
 * A complete job leads to the finished view, a job in a known step to the progress view, and
 * anything else to an explanation with a way back. The local snapshot matters only at the end, to
 * tell whether this computer still holds the bundle. Going back passes through a confirmation,
 * since it gives up the unfinished machine.
 */
import type { DesktopLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import { type Child, el } from "../dom.ts";
import type { Actions } from "../state.ts";
import type { BundleActions } from "./create-bundle-actions.ts";
import type { InitJob, InitJobFollower } from "./follow-init-job.ts";

/**
 * The order matters: a phase's position decides which steps count as done, how full the bar is,
 * and whether this computer is still needed.
 */
const STEPS: [phase: string, title: string][] = [
  ["remote_provisioning", "Make the machine"],
  ["awaiting_decrypt_key_envelope", "Hand it the bundle's key"],
  ["downloading_bundle_to_box", "Fetch the bundle"],
  ["extracting_and_staging", "Unpack the project"],
  ["launching_setup_thread", "Start an agent"],
  ["remote_setup_running", "Have the agent set up the project"],
  ["finalizing_remote_setup", "Put the last things in order"],
];

const KEY_STEP = STEPS.findIndex(([phase]) => phase === "awaiting_decrypt_key_envelope");

export interface MachineActions extends Pick<Actions, "ask" | "go"> {
  bundle: BundleActions;
  initJob: InitJobFollower;
}

/** Shows how far the service is with making a machine of the bundle. */
export function machineView(
  { phase, repo: { alias } }: Pick<DesktopLocalPrepSnapshot, "phase" | "repo">,
  { ask, bundle, go, initJob }: MachineActions,
): { content: Child; footer: Child } {
  const job = initJob.readJob();
  // While a bundle request is unanswered, neither starting over nor trying again can be pressed.
  const disabled = bundle.isWaiting();
  if (job?.phase === "complete") {
    // The client deletes its bundle only after the job is complete.
    const text =
      phase === "complete" ? "This computer keeps no copy of the bundle." : "The bundle here is being deleted.";
    return {
      content: [heading("The machine is ready", text), steps(STEPS.length)],
      footer: [
        el("button", { class: "primary", onclick: () => go({ box: alias }) }, `Open ${alias}`),
        el("small", {}, "Once its app listens, its address on localhost is under Ports."),
      ],
    };
  }
  // The rebuild is handed to the confirmation as its act, not called here.
  const startOver = () =>
    ask({
      title: "Begin again with the review?",
      text: "The unfinished machine is deleted. The project stays as you have reviewed it.",
      verb: "Begin again",
      act: bundle.rebuild,
    });
  const back = el("button", { disabled, onclick: startOver }, "Back to the review…");
  // Gives -1 without a job and for phases outside the list, such as failed_recoverable. Both lead
  // to the view below, where only failed_recoverable can be tried again.
  const current = STEPS.findIndex(([phase]) => phase === job?.phase);
  if (!job || current < 0) {
    return {
      content: heading("The machine isn't there", describeEnd(job)),
      footer: [
        job?.phase === "failed_recoverable" &&
          el("button", { class: "primary", disabled, onclick: initJob.retry }, "Try again"),
        back,
      ],
    };
  }
  // The bar counts finished steps: while the project is unpacked, at index 3, it stands at 3 of 7.
  // The text about this computer changes from index 2 on, once the key step is past.
  return {
    content: [
      heading(
        "The machine is being set up",
        current > KEY_STEP
          ? "It goes on without this computer."
          : "Leave this computer on until the machine has the bundle's key. The rest goes on without it.",
      ),
      steps(current),
    ],
    footer: [el("progress", { max: STEPS.length, value: current }), back],
  };
}

function heading(title: string, text: string): Child {
  return el("section", {}, el("h2", {}, title), el("p", {}, text));
}

/**
 * The service's own message comes first. A missing job counts as given up, because its phase can't
 * be failed_recoverable.
 */
function describeEnd(job: InitJob | null): string {
  const isOver = job?.phase !== "failed_recoverable";
  return job?.lastError?.message ?? (isOver ? "The service has given up this setup." : "Setting it up has failed.");
}

/**
 * Steps before the current index are shown as done, those after it as queued. The finished view
 * passes the length of the list, which no index reaches, so all seven are done.
 */
function steps(current: number): Child {
  return el(
    "ol",
    { class: "scans" },
    STEPS.map(([phase, title], index) => {
      const status = index < current ? "reviewable" : index === current ? "running" : "queued";
      return el(
        "li",
        { class: `scan ${status}`, "data-key": phase, "aria-current": index === current && "step" },
        el("i"),
        el("strong", {}, title),
        index === current && el("small", { role: "status" }, "Now"),
      );
    }),
  );
}
