import type { Thread } from "../model/model.ts";
import { createActions } from "./actions.ts";
import { createAgentTerminals } from "./agent-terminals.ts";
import { createAgents } from "./agents/create-agents.ts";
import { recallAttachments } from "./attachments/create-attachments.ts";
import { type BackendLink, linkBackend } from "./backend-link.ts";
import { checkoutView } from "./checkout-view.ts";
import { followClientEvents } from "./client-events.ts";
import { createClientLink } from "./client-link.ts";
import { findClientObjects } from "./client-objects.ts";
import { clientView } from "./client-view.ts";
import { createComputerAccess } from "./computer-access/create-computer-access.ts";
import { createConnections } from "./connections/create-connections.ts";
import { createDebugLog } from "./debug-log.ts";
import { detailsPane } from "./details-pane.ts";
import { el, show } from "./dom.ts";
import { flushDrafts } from "./drafts.ts";
import { dropSecondClicks } from "./drop-second-clicks.ts";
import { followLinks } from "./follow-links.ts";
import { followSettings } from "./follow-settings.ts";
import { describeFailure } from "./format.ts";
import { followMenuRequests } from "./menu-requests.ts";
import { createNewProject } from "./new-project/create-new-project.ts";
import { followUnseenSetups, forgetUnseenSetups } from "./new-project/unseen-setups.ts";
import { recallPlace, rememberPlace } from "./place.ts";
import { saveEditedFiles } from "./project-setup/edited-files.ts";
import { questionDialog } from "./question-dialog.ts";
import { buildPath, parseRoute, type Route } from "./route.ts";
import { createSession, type Peers } from "./session.ts";
import { showPlace } from "./show-place.ts";
import { sideBar } from "./side-bar.ts";
import { signInView } from "./sign-in-view.ts";
import { type Actions, type Overview, type PageState, selectedMachine } from "./state.ts";
import { switchPanes } from "./switch-panes.ts";
import { openTerminal } from "./terminal.ts";
import { createTheme } from "./theme.ts";
import { createThreadNotifications } from "./thread-notifications.ts";
import { findTerminalThread, threadView } from "./thread-view.ts";

const VIEWS = {
  thread: threadView,
  client: clientView,
  signin: signInView,
};

/** Shows the web application in `root` at once and keeps it up to date from then on. */
export function startApp(root: HTMLElement, peers: Peers, { answersFlush }: { answersFlush: boolean }): void {
  let renderPending = false;
  let backend: BackendLink | null = null;
  /** The parts of the service that don't answer. */
  const away = new Set<keyof Peers>();
  const clientEvents = followClientEvents(renderSoon);
  const log = createDebugLog(clientEvents.listener);
  const theme = createTheme((dark) => change({ dark }));
  const notifications = createThreadNotifications();
  const agentTerminals = createAgentTerminals();
  const hasRoomForDetails = matchMedia("(min-width: 1100px)");
  const state: PageState = {
    route: parseRoute(new URL(location.href)),
    overview: null,
    thread: undefined,
    online: true,
    notice: null,
    question: null,
    sending: [],
    accounts: [],
    signIn: { running: false, browserUrl: null },
    clientObjects: findClientObjects(),
    clientEvents: clientEvents.events,
    chosenMethod: null,
    result: null,
    portEntries: [],
    localhostOwner: null,
    localPreview: null,
    attachments: recallAttachments(),
    attachmentNote: null,
    detailsOpen: hasRoomForDetails.matches,
    terminalOpen: null,
    browserOpen: false,
    ideOpen: false,
    settings: null,
    showsProvenance: false,
    dark: theme.startsDark,
  };
  const newProject = createNewProject(state, renderSoon);
  const views = {
    ...VIEWS,
    agents: createAgents(renderSoon),
    computer: createComputerAccess({
      backend: () => backend!,
      onChange: renderSoon,
      tell: (notice) => change({ notice }),
    }),
    connections: createConnections(renderSoon, () => backend!),
    "new-project": newProject.view,
  };
  const session = createSession(peers);
  const client = createClientLink({
    flush: answersFlush ? saveWork : () => new Promise(() => {}),
    onNavigate: (path) => navigate(new URL(path, location.origin)),
    onPorts(ports) {
      log("daemon", ports);
      change(ports);
    },
    onSignOut: () => void actions.signOut(),
  });
  const actions: Actions = createActions({
    ...{ peers, state, session, client, clientEvents, log, change, navigate, attempt },
    backend: () => backend!,
    useAccount,
    toggleTheme: () => void attempt(theme.toggle),
  });

  followMenuRequests(state, actions);
  // Opens the details when the window becomes wide, and closes them when it becomes narrow: they cover the text field.
  hasRoomForDetails.addEventListener("change", ({ matches }) => change({ detailsOpen: matches }));
  addEventListener("popstate", () => follow(new URL(location.href)));
  addEventListener("pagehide", flushDrafts);
  dropSecondClicks();
  followLinks(navigate, log);
  document.addEventListener("keydown", switchPanes);
  render();
  void attempt(connect);
  void attempt(() => followSettings(change));

  /** Saves drafts and edited files. Returns false if a file couldn't be saved. */
  async function saveWork(): Promise<boolean> {
    flushDrafts();
    return (await saveEditedFiles()) === null;
  }

  async function connect(): Promise<void> {
    await attempt(async () => {
      if (await session.completeReturn(new URL(location.href))) actions.go({});
    });
    backend = await linkBackend(peers.backend, {
      onOverview(overview) {
        const before = state.overview;
        const isNewViewer = !before || overview.viewer?.email !== before.viewer?.email;
        if (isNewViewer) leadToPlace(overview, { hadViewer: Boolean(before?.viewer) });
        change({ overview });
        if (!isNewViewer) return;
        void attempt(async () => change({ accounts: await session.listAccounts() }));
        forgetUnseenSetups();
        if (overview.viewer && state.clientObjects.length > 0) void attempt(followUnseenSetups);
      },
      onThread: (thread: Thread | null) => change({ thread }),
      onConnection: (isThere) => followPeer("backend", isThere),
    });
    useAccount();
    backend.openThread(state.route.thread);
  }

  function followPeer(peer: keyof Peers, isThere: boolean): void {
    if (isThere) away.delete(peer);
    else away.add(peer);
    const online = away.size === 0;
    if (online !== state.online) log("disconnects", { online });
    change({ online });
  }

  function useAccount(): void {
    backend!.signIn(async () => {
      let token: string | null = null;
      // If the sign-in can't be read, go on as a visitor: without an answer, the backend would wait for ever.
      await attempt(async () => {
        token = await session.accessToken(() => followPeer("controlPlane", false));
      });
      // Nothing waits for the control plane any more, so the notice that it's away can go, even if it hasn't answered.
      followPeer("controlPlane", true);
      return token;
    });
  }

  function navigate(url: URL): void {
    const { box, thread, view } = parseRoute(url);
    const isNewThread = view === "thread" && state.route.thread !== null && box === state.route.box;
    // Closes the editor, which would cover the thread.
    if (thread || isNewThread) state.ideOpen = false;
    history.pushState(null, "", url);
    follow(url);
  }

  function follow(url: URL): void {
    const route: Route = parseRoute(url);
    log("workbench", route);
    if (route.thread !== state.route.thread) {
      state.thread = undefined;
      backend?.openThread(route.thread);
    }
    change({ route, notice: null, question: null });
  }

  /** Corrects the address in place, so that "Back" doesn't lead to the old one. */
  function redirect(route: Route): void {
    history.replaceState(null, "", buildPath(route));
    if (route.thread !== state.route.thread) {
      state.thread = undefined;
      backend?.openThread(route.thread);
    }
    state.route = route;
  }

  /** Opens the place where people were last. An address that names a place stays, unless it is a previous account's. */
  function leadToPlace(overview: Overview, { hadViewer }: { hadViewer: boolean }): void {
    const { view, box, thread } = state.route;
    const isOnTheWay = view === "signin" || (view === "thread" && !box && !thread);
    if (overview.viewer && (hadViewer || isOnTheWay)) redirect(recallPlace(overview));
    else if (hadViewer) redirect({ view, box: null, thread: null });
  }

  /** Returns false if `work` fails, and shows the person why. */
  async function attempt(work: () => Promise<unknown>): Promise<boolean> {
    try {
      await work();
      return true;
    } catch (error) {
      change({ notice: describeFailure(error) });
      return false;
    }
  }

  function change(patch: Partial<PageState>): void {
    Object.assign(state, patch);
    renderSoon();
    notifications.follow(state);
    newProject.follow();
    if (state.overview?.viewer) selectMachine(state.overview);
    // Visitors have no machine that the client's menu could act on.
    else if (state.overview) client.select(undefined);
    offerPasskeys();
  }

  /** Lets sites on a machine use passkeys only while the person sees the machine's browser. */
  function offerPasskeys(): void {
    const { browserOpen, overview, route } = state;
    const machine = browserOpen && overview?.viewer && route.view === "thread" ? selectedMachine(state) : undefined;
    client.offerPasskeys(machine?.power === "running" ? machine : undefined);
  }

  /** Tells the client which machine is selected. Adds it to the address, too, since the client also reads that. */
  function selectMachine(overview: Overview): void {
    const { route } = state;
    if (route.thread && state.thread === undefined) return;
    const box = route.box || route.thread ? route.box : recallPlace(overview).box;
    const machine = selectedMachine({ ...state, route: { ...route, box } });
    if (machine && !route.box && route.view === "thread") redirect({ ...route, box: machine.alias });
    rememberPlace(overview, { ...state.route, box: machine?.alias ?? null });
    client.select(machine);
  }

  /** Renders after the current turn, once for all its changes. */
  function renderSoon(): void {
    if (renderPending) return;
    renderPending = true;
    queueMicrotask(render);
  }

  function showTerminal(place: HTMLElement | null): void {
    const thread = place && findTerminalThread(state);
    if (!thread) agentTerminals.park();
    // Only a terminal that the person has opened may wake the machine, not one that the startup layout shows.
    const allowWake = state.terminalOpen !== null;
    if (place) void attempt(() => (thread ? agentTerminals.show(place, thread, allowWake) : openTerminal(place)));
  }

  function render(): void {
    renderPending = false;
    const { route, detailsOpen, notice, online, question } = state;
    if (route.view === "checkout") {
      show(root, checkoutView(new URL(location.href)));
      return;
    }
    // People who have no machine yet have no details either.
    const isEmpty = state.overview && !selectedMachine(state);
    const withDetails = route.view === "thread" && detailsOpen && !isEmpty;
    const logBefore = root.querySelector(".log");
    const isAtEnd = logBefore && logBefore.scrollTop + logBefore.clientHeight > logBefore.scrollHeight - 40;
    show(
      root,
      el(
        "div",
        { class: withDetails ? "workbench with-details" : "workbench" },
        sideBar(state, actions),
        views[route.view](state, actions),
        withDetails && detailsPane(state, actions),
        question && questionDialog(question, actions),
        !online && el("p", { class: "notice", role: "status" }, "The service can't be reached. Trying again…"),
        online && notice && el("p", { class: "notice", role: "alert" }, notice),
      ),
    );
    root.querySelector<HTMLDialogElement>("dialog:not([open])")?.showModal();
    showTerminal(root.querySelector<HTMLElement>(".terminal-pane"));
    if (isAtEnd && route.thread) root.querySelector(".log")?.scrollTo(0, Number.MAX_SAFE_INTEGER);
    showPlace(root, state);
  }
}
