import { clientMethod } from "./client-objects.ts";
import type { Actions, MachineSummary, PageState, Question } from "./state.ts";

type MachineRequest = keyof typeof QUESTIONS;

/** What a menu item does to a machine, and what the person is asked before. */
const QUESTIONS = {
  "desktopForgebay.subscribeDeleteSelectedProjectRequested": {
    title: "Delete",
    text: "The machine goes, with all files and threads on it.",
    verb: "Delete",
    act: (actions: Actions, machine: MachineSummary) => actions.deleteMachine(machine),
  },
  "desktopForgebay.subscribeResetSelectedRequested": {
    title: "Stop everything on",
    text: "Its servers and agents end. The files stay as they are.",
    verb: "Stop processes",
    act: (actions: Actions, machine: MachineSummary) => actions.stopProcesses(machine),
  },
  "desktopForgebay.subscribeRebootSelectedRequested": {
    title: "Restart",
    text: "Its servers and agents end, and it starts anew. The files stay as they are.",
    verb: "Restart",
    act: (actions: Actions, machine: MachineSummary) => actions.restart(machine),
  },
};

/** Does what people choose in the client's menu and on its notifications. */
export function followMenuRequests(state: PageState, actions: Actions): void {
  const on = (event: string, listener: (payload: never) => void) => clientMethod(event)?.(listener);
  on("desktopOnboarding.subscribeNewProjectRequested", () => actions.go({ view: "new-project" }));
  on("desktopShell.subscribeConfigureAgentsRequested", () => actions.go({ view: "agents" }));
  on("desktopShell.subscribeProjectSettingsRequested", actions.showDetails);
  on("desktopShell.subscribeTranscriptProvenanceDebugChange", actions.showProvenance);
  // A page that was reloaded comes back to a menu in which it may be switched on.
  void Promise.resolve(clientMethod("desktopShell.getTranscriptProvenanceDebugEnabled")?.()).then(
    (enabled) => enabled === true && actions.showProvenance(true),
  );
  on(
    "desktopShell.subscribeThreadReadyNotificationActivated",
    ({ alias, clientThreadId }: { alias: string; clientThreadId: string }) =>
      actions.go({ box: alias, thread: clientThreadId }),
  );
  for (const event of Object.keys(QUESTIONS) as MachineRequest[]) {
    on(event, ({ alias }: { alias?: string }) => {
      const { viewer, machines = [] } = state.overview ?? {};
      const machine = viewer && machines.find((each) => each.alias === alias);
      if (machine) actions.ask(buildQuestion(event, machine, actions));
    });
  }
}

function buildQuestion(event: MachineRequest, machine: MachineSummary, actions: Actions): Question {
  const { title, text, verb, act } = QUESTIONS[event];
  return { title: `${title} ${machine.alias}?`, text, verb, act: () => act(actions, machine) };
}
