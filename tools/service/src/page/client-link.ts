import { client, type SelectedPortState } from "./client.ts";
import type { MachineSummary, PageState } from "./state.ts";

export interface ClientLink {
  readonly isThere: boolean;
  /** Tells the client which machine its menus, its tray and its port forwarding are about. */
  select(machine: MachineSummary | undefined): void;
  /** Lets sites in this machine's browser use passkeys of this computer. Without a machine, no site may. */
  offerPasskeys(machine: MachineSummary | undefined): void;
  useAlternatePort(port: number, isUsed: boolean): void;
  keepLocalhost(machine: MachineSummary | null): void;
  /** Turns the machine's stable local URLs on or off. Rejects with the client's reason, as `wakeOnRequest` does. */
  keepAddresses(areKept: boolean): Promise<unknown>;
  wakeOnRequest(wakes: boolean): Promise<unknown>;
  /** The path of the saved file, or null in an ordinary browser. */
  download(file: { url: string; fileName: string }): Promise<string | null>;
  /** Reports the address that a running sign-in opened, for people whose browser did not come up. */
  watchSignInUrl(listener: (url: string) => void): () => void;
  cancelSignIn(): void;
  /** Lets the client remove what it keeps here of a machine that is gone. */
  forget(machine: MachineSummary): void;
  /** Shows the checkout in a window of its own; false in an ordinary browser. */
  openCheckout(checkout: { url: string; title: string }): Promise<boolean>;
}

interface ClientListeners {
  flush(): boolean | Promise<unknown>;
  onNavigate(path: string): void;
  onPorts(ports: Pick<PageState, "localhostOwner" | "localPreview" | "portEntries">): void;
  onSignOut(): void;
}

/** Passes the web application's requests to the desktop client, and the client's events to the web application. */
export function createClientLink({ flush, onNavigate, onPorts, onSignOut }: ClientListeners): ClientLink {
  const { desktopAuth, desktopForgebay, desktopPasskey, desktopShell } = client;
  let told = "";
  let selection = describeSelection(undefined);
  let toldPasskeys = "null";
  // Makes `offerPasskeys` name the machine again: the client forgets it at every navigation, even within this page.
  navigation.addEventListener("currententrychange", () => {
    toldPasskeys = "null";
  });
  const takePorts = ({ entries, executionInstanceId, localhostOwner, localPreview }: SelectedPortState) => {
    // Selects the machine again: at a new sign-in the client clears the selection, sometimes after this page made it.
    if (executionInstanceId === null && selection.ports) tellPorts();
    onPorts({ portEntries: entries, localhostOwner, localPreview: localPreview ?? null });
  };
  const tellPorts = () =>
    void ask(desktopForgebay?.setPortRuntimeContext(selection.ports, { localhostOwnerAware: true }));
  desktopShell?.subscribeBeforeCloseFlushRequest(flush);
  desktopShell?.subscribeNavigationRequested(({ path }) => onNavigate(path));
  desktopAuth?.subscribeSignOutRequested(onSignOut);
  desktopForgebay?.subscribePortState(takePorts);
  addEventListener("keydown", (event) => {
    const isFind = event.key === "f" && (event.ctrlKey || event.metaKey) && !event.shiftKey && !event.altKey;
    if (!isFind || !desktopShell) return;
    event.preventDefault();
    desktopShell.openFindBar();
  });
  const chrome = desktopShell?.getWindowChrome();
  if (chrome)
    document.documentElement.style.setProperty("--window-inset", `${chrome.leadingInsetWidth / chrome.zoomFactor}px`);

  return {
    isThere: chrome !== undefined,
    select(machine) {
      const message = describeSelection(machine);
      const text = JSON.stringify(message);
      if (text === told) return;
      told = text;
      selection = message;
      void ask(desktopForgebay?.setSelectedForgebayState(message.menu));
      tellPorts();
      void ask(desktopForgebay?.setLocalPreviewRuntimeContext(message.localPreview));
      // After a reload, the client still has this machine selected, so it doesn't announce the ports by itself.
      if (machine) void ask(desktopForgebay?.getPortState().then(takePorts));
    },
    offerPasskeys(machine) {
      const target = machine ? describePasskeyTarget(machine) : null;
      const text = JSON.stringify(target);
      if (text === toldPasskeys) return;
      toldPasskeys = text;
      void ask(desktopPasskey?.setTarget(target));
    },
    useAlternatePort: (port, isUsed) =>
      void ask(isUsed ? desktopForgebay?.approveAlternatePort(port) : desktopForgebay?.unpinAlternatePort(port)),
    keepLocalhost(machine) {
      const owner = machine && { context: describePorts(machine), label: machine.alias, clientThreadId: null };
      void ask(desktopForgebay?.setLocalhostOwner(owner));
    },
    keepAddresses: async (areKept) => desktopForgebay?.setLocalPreviewEnabled(areKept),
    wakeOnRequest: async (wakes) => desktopForgebay?.setLocalPreviewWakeOnRequest(wakes),
    download: async (file) => (await desktopShell?.downloadUrl(file)) ?? null,
    watchSignInUrl(listener) {
      const timer = setInterval(async () => {
        const url = await ask(desktopAuth?.getSignInBrowserUrl());
        if (url) listener(url);
      }, 1_000);
      return () => clearInterval(timer);
    },
    cancelSignIn: () => void ask(desktopAuth?.cancelSignInWithBrowser()),
    forget({ alias, instanceId, providerInstanceId, project: { id: projectId, fingerprint: projectFingerprint } }) {
      void ask(desktopForgebay?.removeLocalPreviewExecutionInstance(instanceId));
      void ask(desktopForgebay?.cleanupDestroyedProject({ alias, providerInstanceId, projectId, projectFingerprint }));
    },
    openCheckout: async (checkout) => (await desktopShell?.openBillingCheckoutWindow(checkout)) === true,
  };
}

function describeSelection(machine: MachineSummary | undefined) {
  if (!machine) return { menu: null, ports: null, localPreview: null };
  const { alias, instanceId, provider, power } = machine;
  const powerState = power === "running" ? ("running" as const) : ("sleeping" as const);
  const ports = describePorts(machine);
  return {
    menu: { alias, provider, powerState, resetTargetInstanceId: instanceId, resetTargetLabel: alias },
    ports,
    localPreview: { ...ports, powerState, sleepPending: false },
  };
}

function describePorts({ alias, instanceId, project, provider }: MachineSummary) {
  return {
    primaryAlias: alias,
    primaryInstanceId: instanceId,
    executionInstanceId: instanceId,
    computeProvider: provider,
    projectFingerprint: project.fingerprint,
    portForwarding: project.portForwarding ?? null,
  };
}

function describePasskeyTarget({ grantScope, instanceId, provider, providerInstanceId }: MachineSummary) {
  return { grantScope, instanceId, provider, providerInstanceId };
}

/** Returns null if the client refuses, and logs a warning. */
async function ask<Answer>(request: Promise<Answer> | undefined): Promise<Answer | null> {
  try {
    return (await request) ?? null;
  } catch (error) {
    console.warn("The desktop client refused", error);
    return null;
  }
}
