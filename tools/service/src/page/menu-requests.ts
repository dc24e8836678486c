/*
 * Connects the client's menu and notifications to the page's actions. Navigation and display
 * requests go straight to an action, whereas requests that end something on a machine first become
 * a question, and act only through its `act`. The subscriptions are never ended here, so a second
 * call would handle each request twice.
 */
import { client } from "./client.ts";
import type { Actions, MachineSummary, PageState, Question } from "./state.ts";

/** What a menu item does to a machine, and what the person is asked before. */
interface MachineRequest {
  /**
   * Comes before the machine's alias in the question: "Stop everything on" and `demo` give "Stop
   * everything on demo?".
   */
  title: string;
  text: string;
  verb: string;
  act(actions: Actions, machine: MachineSummary): unknown;
}

const DELETE: MachineRequest = {
  title: "Delete",
  text: "This deletes the machine with all files and threads on it. Your own folder stays as it is.",
  verb: "Delete",
  act: (actions, machine) => actions.deleteMachine(machine),
};
const STOP: MachineRequest = {
  title: "Stop everything on",
  text: "Its servers and agents end. The files stay as they are.",
  verb: "Stop processes",
  act: (actions, machine) => actions.stopProcesses(machine),
};
const RESTART: MachineRequest = {
  title: "Restart",
  text: "Its servers and agents end, and it starts anew. The files stay as they are.",
  verb: "Restart",
  act: (actions, machine) => actions.restart(machine),
};

/** Does what people choose in the client's menu and on its notifications. */
export function followMenuRequests(state: PageState, actions: Actions): void {
  // Each of these may be absent, in a plain browser for instance. The optional calls then skip its
  // subscriptions.
  const { desktopForgebay, desktopOnboarding, desktopShell } = client;
  desktopOnboarding?.subscribeNewProjectRequested(() => actions.go({ view: "new-project" }));
  desktopShell?.subscribeConfigureAgentsRequested(() => actions.go({ view: "agents" }));
  desktopShell?.subscribeProjectSettingsRequested(actions.showDetails);
  desktopShell?.subscribeTranscriptProvenanceDebugChange(actions.showProvenance);
  // After a reload, the menu item may already be switched on.
  void desktopShell?.getTranscriptProvenanceDebugEnabled().then((enabled) => enabled && actions.showProvenance(true));
  desktopShell?.subscribeThreadReadyNotificationActivated(({ alias, clientThreadId }) =>
    actions.go({ box: alias, thread: clientThreadId }),
  );
  desktopForgebay?.subscribeDeleteSelectedProjectRequested(askFor(DELETE));
  desktopForgebay?.subscribeResetSelectedRequested(askFor(STOP));
  desktopForgebay?.subscribeRebootSelectedRequested(askFor(RESTART));

  // Runs once per subscription, but the function it returns reads `state.overview` at each
  // request. That finds current machines as long as `state` is changed in place, not replaced.
  function askFor(request: MachineRequest) {
    return ({ alias }: { alias?: string }) => {
      const { viewer, machines = [] } = state.overview ?? {};
      // Nobody signed in, no alias, or an alias that no machine has: in each case no question is
      // asked.
      const machine = viewer && machines.find((each) => each.alias === alias);
      if (machine) actions.ask(buildQuestion(request, machine, actions));
    };
  }
}

function buildQuestion(
  { act, text, title, verb }: MachineRequest,
  machine: MachineSummary,
  actions: Actions,
): Question {
  // Binds the machine found at the time of the request, so a later change of selection can't
  // redirect the answer.
  return { title: `${title} ${machine.alias}?`, text, verb, act: () => act(actions, machine) };
}
