import type { Thread } from "../model/model.ts";
import { type BackendLink, linkBackend } from "./backend-link.ts";
import { checkoutView } from "./checkout-view.ts";
import { followClientEvents } from "./client-events.ts";
import { createClientLink } from "./client-link.ts";
import { callClientMethod, findClientObjects } from "./client-objects.ts";
import { clientView } from "./client-view.ts";
import { detailsPane } from "./details-pane.ts";
import { el, show } from "./dom.ts";
import { flushDrafts } from "./drafts.ts";
import { describeFailure } from "./format.ts";
import { buildPath, parseRoute, type Route } from "./route.ts";
import { createSession, type Peers } from "./session.ts";
import { sideBar } from "./side-bar.ts";
import { signInView } from "./sign-in-view.ts";
import { type Actions, type PageState, selectedMachine } from "./state.ts";
import { openTerminal } from "./terminal.ts";
import { createTheme } from "./theme.ts";
import { threadView } from "./thread-view.ts";

/** Shows the web application in `root` at once and keeps it up to date from then on. */
export function startApp(root: HTMLElement, peers: Peers, { answersFlush }: { answersFlush: boolean }): void {
  let renderPending = false;
  let backend: BackendLink | null = null;
  const clientEvents = followClientEvents(renderSoon);
  const theme = createTheme((dark) => change({ dark }));
  const state: PageState = {
    route: parseRoute(new URL(location.href)),
    overview: null,
    thread: undefined,
    online: true,
    notice: null,
    accounts: [],
    signIn: { running: false, browserUrl: null },
    clientObjects: findClientObjects(),
    clientEvents: clientEvents.events,
    chosenMethod: null,
    result: null,
    portEntries: [],
    detailsOpen: innerWidth >= 1100,
    terminalOpen: false,
    dark: theme.startsDark,
  };
  const session = createSession(peers);
  const client = createClientLink({
    flush: answersFlush ? flushDrafts : () => new Promise(() => {}),
    onNavigate: (path) => navigate(new URL(path, location.origin)),
    onPortEntries: (portEntries) => change({ portEntries }),
    onSignOut: () => void actions.signOut(),
  });

  const actions: Actions = {
    go: (route) => navigate(new URL(buildPath(route), location.origin)),
    async send(text, agent) {
      const { thread, route } = state;
      const machine = selectedMachine(state);
      if (route.thread && thread) return attempt(() => backend!.call("workbench:send", { threadId: thread.id, text }));
      if (!machine) return false;
      return attempt(async () => {
        const { threadId } = await backend!.call<{ threadId: string }>("workbench:startThread", {
          instanceId: machine.instanceId,
          agent,
          text,
        });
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
      attempt(() =>
        backend!.call("workbench:setPower", { instanceId, power: power === "running" ? "sleeping" : "running" }),
      ),
    async signIn() {
      change({ notice: null, signIn: { running: true, browserUrl: null } });
      const stopLooking = client.watchSignInUrl((browserUrl) => {
        if (state.signIn.running) change({ signIn: { running: true, browserUrl } });
      });
      try {
        await session.signIn();
        if (client.isThere) useActiveAccount();
      } catch (error) {
        if (state.signIn.running) change({ notice: `The sign-in did not finish. ${describeFailure(error)}` });
      }
      stopLooking();
      change({ signIn: { running: false, browserUrl: null } });
    },
    cancelSignIn() {
      change({ signIn: { running: false, browserUrl: null } });
      client.cancelSignIn();
    },
    switchAccount: ({ namespace }) =>
      attempt(async () => {
        await session.switchAccount(namespace);
        useActiveAccount();
      }),
    signOut: () =>
      attempt(async () => {
        await session.signOut();
        backend?.signOut();
      }),
    chooseMethod: (chosenMethod) => change({ chosenMethod, result: null }),
    async callMethod(args) {
      const path = state.chosenMethod!;
      change({ result: { text: "Waiting for the answer…", failed: false } });
      const result = await callClientMethod(path, args, clientEvents.listener(path));
      if (state.chosenMethod === path) change({ result });
    },
    toggleDetails: () => change({ detailsOpen: !state.detailsOpen }),
    toggleTerminal: () => change({ terminalOpen: !state.terminalOpen }),
    startTrial: () =>
      attempt(async () => {
        const url = new URL("/desktop/billing/checkout-window", location.origin);
        // A server never sees what stands behind the "#".
        url.hash = new URLSearchParams({ payload: "Team plan, 14 days" }).toString();
        if (!(await client.openCheckout({ url: url.href, title: "Start your trial" }))) location.assign(url);
      }),
    toggleTheme: theme.toggle,
  };

  addEventListener("popstate", () => follow(new URL(location.href)));
  addEventListener("pagehide", flushDrafts);
  document.addEventListener("click", followLink);
  render();
  void attempt(connect);

  async function connect(): Promise<void> {
    await new Promise<void>((resolve) =>
      document.readyState === "complete" ? resolve() : addEventListener("load", () => resolve(), { once: true }),
    );
    await attempt(async () => {
      if (await session.completeReturn(new URL(location.href))) actions.go({});
    });
    backend = await linkBackend(peers.backend, {
      onOverview(overview) {
        const isNewViewer = !state.overview || overview.viewer?.email !== state.overview.viewer?.email;
        change({ overview });
        if (isNewViewer) void attempt(async () => change({ accounts: await session.listAccounts() }));
      },
      onThread: (thread: Thread | null) => change({ thread }),
      onConnection: (online) => change({ online }),
    });
    backend.signIn(session.accessToken);
    backend.openThread(state.route.thread);
  }

  function useActiveAccount(): void {
    backend?.signIn(session.accessToken);
    actions.go({});
  }

  function followLink(event: MouseEvent): void {
    const link = (event.target as Element).closest?.("a");
    if (!link || link.target || link.dataset.reload || event.ctrlKey || event.metaKey || event.shiftKey) return;
    const url = new URL(link.href);
    if (url.origin !== location.origin) return;
    event.preventDefault();
    navigate(url);
  }

  function navigate(url: URL): void {
    history.pushState(null, "", url);
    follow(url);
  }

  function follow(url: URL): void {
    const route: Route = parseRoute(url);
    if (route.thread !== state.route.thread) {
      state.thread = undefined;
      backend?.openThread(route.thread);
    }
    change({ route, notice: null });
  }

  /** False when it failed; the person is then told why. */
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
    if (state.overview?.viewer) selectMachine();
  }

  /** The client reads the machine from the address, too, so an address without one gets it. */
  function selectMachine(): void {
    const { route } = state;
    if (route.thread && state.thread === undefined) return;
    const machine = selectedMachine(state);
    if (machine && !route.box && route.view === "thread") {
      state.route = { ...route, box: machine.alias };
      history.replaceState(null, "", buildPath(state.route));
    }
    client.select(machine);
  }

  /** Several changes in one turn are shown at once. */
  function renderSoon(): void {
    if (renderPending) return;
    renderPending = true;
    queueMicrotask(render);
  }

  function render(): void {
    renderPending = false;
    const { route, detailsOpen, notice, online } = state;
    const url = new URL(location.href);
    if (route.view === "checkout") {
      show(root, checkoutView(url));
      return;
    }
    const main =
      route.view === "client"
        ? clientView(state, actions)
        : route.view === "signin"
          ? signInView(state, actions)
          : threadView(state, actions);
    const withDetails = route.view === "thread" && detailsOpen;
    const logBefore = root.querySelector(".log");
    const isAtEnd = logBefore && logBefore.scrollTop + logBefore.clientHeight > logBefore.scrollHeight - 40;
    show(
      root,
      el(
        "div",
        { class: withDetails ? "workbench with-details" : "workbench" },
        sideBar(state, actions),
        main,
        withDetails && detailsPane(state, actions),
        !online && el("p", { class: "notice", role: "status" }, "The service can't be reached. Trying again…"),
        online && notice && el("p", { class: "notice", role: "alert" }, notice),
      ),
    );
    const terminal = root.querySelector<HTMLElement>(".terminal-pane");
    if (terminal) void attempt(() => openTerminal(terminal));
    if (isAtEnd) root.querySelector(".log")?.scrollTo(0, Number.MAX_SAFE_INTEGER);
  }
}
