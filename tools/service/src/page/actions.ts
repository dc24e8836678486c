import { createAttachments } from "./attachments/create-attachments.ts";
import type { BackendLink } from "./backend-link.ts";
import type { followClientEvents } from "./client-events.ts";
import type { ClientLink } from "./client-link.ts";
import { callClientMethod } from "./client-objects.ts";
import type { DebugLog } from "./debug-log.ts";
import { describeFailure } from "./format.ts";
import { findViewer } from "./new-project/find-viewer.ts";
import { recallPlace } from "./place.ts";
import { forgetEditedFiles, saveEditedFiles } from "./project-setup/edited-files.ts";
import { buildPath } from "./route.ts";
import type { Peers, Session } from "./session.ts";
import { focusOnArrival } from "./show-place.ts";
import { type Actions, isTerminalOpen, type PageState, selectedMachine } from "./state.ts";

interface ActionDeps {
  peers: Peers;
  state: PageState;
  session: Session;
  client: ClientLink;
  clientEvents: ReturnType<typeof followClientEvents>;
  log: DebugLog;
  /** The connection to the backend. It exists before any action: people can act only on what the backend has sent. */
  backend(): BackendLink;
  /** Signs in at the backend with the account that is active now. */
  useAccount(): void;
  toggleTheme(): void;
  change(patch: Partial<PageState>): void;
  navigate(url: URL): void;
  /** Returns false if `work` fails, and shows the person why. */
  attempt(work: () => Promise<unknown>): Promise<boolean>;
}

/** How long to wait until the service confirms a sent text. Its response may get lost. */
const SEND_PATIENCE_MS = 15_000;
const WAITING = { text: "Waiting for the answer…", failed: false };

/** Everything that people can do on this page. */
export function createActions(deps: ActionDeps): Actions {
  const {
    peers,
    state,
    session,
    client,
    clientEvents,
    log,
    backend,
    useAccount,
    toggleTheme,
    change,
    navigate,
    attempt,
  } = deps;
  const call = (name: string, args: Record<string, unknown>) => {
    // Removes the notice, which may still say why an earlier action failed.
    change({ notice: null });
    return attempt(() => backend().call(name, args));
  };
  const attachments = createAttachments({
    state,
    change,
    call: (name, args) => backend().call(name, args),
    readViewer: () => findViewer(state),
  });

  const actions: Actions = {
    attachments,
    go: (route) => navigate(new URL(buildPath(route), location.origin)),
    async send(text, agent, { waits }) {
      const { thread, route } = state;
      const machine = selectedMachine(state);
      log("composer", { machine: machine?.alias, thread: thread?.id, characters: text.length });
      if (route.thread && thread) {
        return sendOnce(thread.id, () =>
          attachments.sendAlong(thread.id, (attachments) =>
            callInTime("workbench:send", { threadId: thread.id, text, attachments, waits }),
          ),
        );
      }
      if (!machine) return false;
      const { instanceId } = machine;
      return sendOnce(instanceId, async () => {
        const { threadId } = await attachments.sendAlong(instanceId, (attachments) =>
          callInTime<{ threadId: string }>("workbench:startThread", { instanceId, agent, text, attachments }),
        );
        // The answer appears in the log, which a terminal opened for another thread may cover.
        change({ terminalOpen: null });
        focusOnArrival(".composer textarea");
        actions.go({ box: machine.alias, thread: threadId });
      });
    },
    addressOf: (storageId) => `${peers.backend}/api/storage/${storageId}`,
    download: ({ name, storageId }) =>
      attempt(async () => {
        const url = actions.addressOf(storageId);
        const path = await client.download({ url, fileName: name });
        if (path) change({ notice: `Saved as ${path}` });
        else location.assign(url);
      }),
    setPower: ({ instanceId, power }) =>
      call("workbench:setPower", { instanceId, power: power === "running" ? "sleeping" : "running" }),
    stopProcesses: ({ instanceId }) => call("workbench:stopProcesses", { instanceId }),
    async restart(machine) {
      if (!(await actions.stopProcesses(machine))) return;
      await call("workbench:setPower", { instanceId: machine.instanceId, power: "running" });
    },
    async deleteMachine(machine) {
      if (!(await call("workbench:deleteMachine", { instanceId: machine.instanceId }))) return;
      client.forget(machine);
      actions.go({});
    },
    useAgents: (agents) =>
      call("userSettings:setForViewer", {
        usesCodex: agents.includes("codex"),
        usesClaudeCode: agents.includes("claude"),
      }),
    ask: (question) => change({ question }),
    tell: (notice) => change({ notice }),
    async signIn() {
      change({ notice: null, signIn: { running: true, browserUrl: null } });
      const stopLooking = client.watchSignInUrl((browserUrl) => {
        if (state.signIn.running) change({ signIn: { running: true, browserUrl } });
      });
      try {
        await session.signIn(saveEditedFiles);
        if (client.isThere) startOver();
      } catch (error) {
        const reason = describeFailure(error);
        // "OAuth failed." usually means that the person cancelled in the browser.
        const advice = reason === "OAuth failed." ? "Try again." : reason;
        if (state.signIn.running) change({ notice: `The sign-in did not finish. ${advice}` });
      }
      stopLooking();
      change({ signIn: { running: false, browserUrl: null } });
    },
    cancelSignIn() {
      change({ signIn: { running: false, browserUrl: null } });
      client.cancelSignIn();
    },
    switchAccount: ({ namespace }) => leaveAccount("Switch", () => session.switchAccount(namespace), startOver),
    signOut: () => leaveAccount("Sign out", session.signOut, () => backend().signOut()),
    chooseMethod: (chosenMethod) => change({ chosenMethod, result: null }),
    async callMethod(args) {
      const path = state.chosenMethod!;
      change({ result: WAITING });
      const result = await callClientMethod(path, args, clientEvents.listener(path));
      if (state.chosenMethod === path) change({ result });
    },
    useAlternatePort: client.useAlternatePort,
    keepLocalhost: client.keepLocalhost,
    keepAddresses: (areKept) => attempt(() => client.keepAddresses(areKept)),
    wakeOnRequest: (wakes) => attempt(() => client.wakeOnRequest(wakes)),
    setPortRules: ({ instanceId }, rules) => call("workbench:setPortRules", { instanceId, ...rules }),
    toggleDetails: () => change({ detailsOpen: !state.detailsOpen }),
    showDetails() {
      // Go to the machine that the client's menu names.
      if (state.route.view !== "thread") actions.go({ box: state.overview && recallPlace(state.overview).box });
      change({ detailsOpen: true });
      // Wait for the rendering. Then highlight the details, as they may have been open already.
      setTimeout(() => {
        const details = document.querySelector<HTMLElement>(".details");
        details?.focus({ preventScroll: true });
        details?.animate([{ boxShadow: "inset 0 0 0 3px var(--ink)" }, { boxShadow: "none" }], 1_200);
      });
    },
    showProvenance: (showsProvenance) => change({ showsProvenance }),
    async toggleTerminal() {
      const machine = selectedMachine(state);
      // Without a thread there is no terminal to show or hide, so this starts a new one.
      const isNew = !state.route.thread && state.overview?.viewer != null;
      change({ terminalOpen: isNew || !isTerminalOpen(state), ideOpen: false });
      if (!machine || !isNew) return;
      await attempt(async () => {
        const { instanceId } = machine;
        const { threadId } = await backend().call<{ threadId: string }>("workbench:startTerminal", { instanceId });
        actions.go({ box: machine.alias, thread: threadId });
      });
    },
    toggleBrowser: () => change({ browserOpen: !state.browserOpen, ideOpen: false }),
    toggleIde: () => change({ ideOpen: !state.ideOpen, terminalOpen: false, browserOpen: false }),
    visitSite: ({ instanceId }, step, details) => call(`practiceSite:${step}`, { instanceId, ...details }),
    startTrial: () =>
      attempt(async () => {
        const url = new URL("/desktop/billing/checkout-window", location.origin);
        // Behind the "#", as browsers don't send that to the server.
        url.hash = new URLSearchParams({ payload: "Team plan, 14 days" }).toString();
        if (!(await client.openCheckout({ url: url.href, title: "Start your trial" }))) location.assign(url);
      }),
    toggleTheme,
  };
  return actions;

  /** Returns false if sending fails, or while an earlier text of the same draft is being sent. */
  async function sendOnce(draftKey: string, send: () => Promise<unknown>): Promise<boolean> {
    if (state.sending.includes(draftKey)) return false;
    change({ notice: null, sending: [...state.sending, draftKey] });
    const isSent = await attempt(send);
    change({ sending: state.sending.filter((each) => each !== draftKey) });
    return isSent;
  }

  function callInTime<Answer>(name: string, args: Record<string, unknown>): Promise<Answer> {
    const { promise: silence, reject } = Promise.withResolvers<never>();
    const giveUp = () =>
      reject(new Error("The service hasn't answered yet. Send your text again if the thread doesn't show it."));
    // While the service is away, keep waiting: it gets the text when it is back.
    const patience = setInterval(() => state.online && giveUp(), SEND_PATIENCE_MS);
    return Promise.race([backend().call<Answer>(name, args), silence]).finally(() => clearInterval(patience));
  }

  /** Saves edited files first: the client writes them only for the account that is signed in. */
  async function leaveAccount(verb: string, leave: () => Promise<void>, showNext: () => void): Promise<void> {
    const account = findViewer(state);
    const unsaved = await saveEditedFiles();
    const act = () =>
      attempt(async () => {
        await leave();
        forgetEditedFiles(account);
        showNext();
      });
    if (unsaved) actions.ask({ title: `${verb} without your changes?`, text: unsaved, verb, act });
    else await act();
  }

  /** Returns to the old account's place: until the new account's data arrives, places are saved for the old one. */
  function startOver(): void {
    useAccount();
    actions.go(state.overview ? recallPlace(state.overview) : {});
  }
}
