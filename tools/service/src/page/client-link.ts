import { clientMethod } from "./client-objects.ts";
import type { MachineSummary, PageState } from "./state.ts";

export interface ClientLink {
  readonly isThere: boolean;
  /** Tells the client which machine its menus, its tray and its port forwarding are about. */
  select(machine: MachineSummary | undefined): void;
  /** Lets sites in the machine's browser, which the person looks at, use passkeys of this computer. */
  offerPasskeys(machine: MachineSummary | undefined): void;
  useAlternatePort(port: number, isUsed: boolean): void;
  keepLocalhost(machine: MachineSummary | null): void;
  /** Both fail with the client's reason. */
  keepAddresses(areKept: boolean): Promise<unknown>;
  wakeOnRequest(wakes: boolean): Promise<unknown>;
  /** The path of the saved file, or null where no client saves files. */
  download(file: { url: string; fileName: string }): Promise<string | null>;
  /** Reports the address that a running sign-in opened, for people whose browser did not come up. */
  watchSignInUrl(listener: (url: string) => void): () => void;
  cancelSignIn(): void;
  /** Lets the client remove what it keeps here of a machine that is gone. */
  forget(machine: MachineSummary): void;
  /** Shows the checkout in a window of its own; false where no client can. */
  openCheckout(checkout: { url: string; title: string }): Promise<boolean>;
}

interface PortState {
  executionInstanceId?: string | null;
  entries?: PageState["portEntries"];
  localhostOwner?: PageState["localhostOwner"];
  localPreview?: PageState["localPreview"];
}

interface ClientListeners {
  flush(): boolean | Promise<unknown>;
  onNavigate(path: string): void;
  onPorts(ports: Pick<PageState, "localhostOwner" | "localPreview" | "portEntries">): void;
  onSignOut(): void;
}

/** What the web application itself asks of the desktop client, and does for it. */
export function createClientLink({ flush, onNavigate, onPorts, onSignOut }: ClientListeners): ClientLink {
  let told = "";
  let selection = describeSelection(undefined);
  let toldPasskeys = "null";
  // The client forgets the machine with every step of the history, be it one of this page.
  navigation.addEventListener("currententrychange", () => {
    toldPasskeys = "null";
  });
  const takePorts = (value: unknown) => {
    const {
      entries = [],
      executionInstanceId,
      localhostOwner = null,
      localPreview = null,
    } = (value ?? {}) as PortState;
    // The client forgets the machine when it hears of a new sign-in, which can be after this page has selected one.
    if (executionInstanceId === null && selection.ports) tellPorts();
    onPorts({ portEntries: entries, localhostOwner, localPreview });
  };
  const tellPorts = () =>
    void ask("desktopForgebay.setPortRuntimeContext", selection.ports, { localhostOwnerAware: true });
  clientMethod("desktopShell.subscribeBeforeCloseFlushRequest")?.(flush);
  clientMethod("desktopShell.subscribeNavigationRequested")?.((request: { path: string }) => onNavigate(request.path));
  clientMethod("desktopAuth.subscribeSignOutRequested")?.(onSignOut);
  clientMethod("desktopForgebay.subscribePortState")?.(takePorts);
  const openFindBar = clientMethod("desktopShell.openFindBar");
  addEventListener("keydown", (event) => {
    const isFind = event.key === "f" && (event.ctrlKey || event.metaKey) && !event.shiftKey && !event.altKey;
    if (!isFind || !openFindBar) return;
    event.preventDefault();
    openFindBar();
  });
  const chrome = clientMethod("desktopShell.getWindowChrome")?.() as
    | { leadingInsetWidth: number; zoomFactor: number }
    | undefined;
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
      void ask("desktopForgebay.setSelectedForgebayState", message.menu);
      tellPorts();
      void ask("desktopForgebay.setLocalPreviewRuntimeContext", message.localPreview);
      // A page that was reloaded comes back to the client's old machine, which sends no news.
      if (machine) void ask("desktopForgebay.getPortState").then(takePorts);
    },
    offerPasskeys(machine) {
      const { grantScope, instanceId, provider, providerInstanceId } = machine ?? {};
      const target = machine ? { grantScope, instanceId, provider, providerInstanceId } : null;
      const text = JSON.stringify(target);
      if (text === toldPasskeys) return;
      toldPasskeys = text;
      void ask("desktopPasskey.setTarget", target);
    },
    useAlternatePort: (port, isUsed) =>
      void ask(`desktopForgebay.${isUsed ? "approveAlternatePort" : "unpinAlternatePort"}`, port),
    keepLocalhost: (machine) =>
      void ask(
        "desktopForgebay.setLocalhostOwner",
        machine && { context: describeSelection(machine).ports, label: machine.alias, clientThreadId: null },
      ),
    keepAddresses: async (areKept) => clientMethod("desktopForgebay.setLocalPreviewEnabled")?.(areKept),
    wakeOnRequest: async (wakes) => clientMethod("desktopForgebay.setLocalPreviewWakeOnRequest")?.(wakes),
    download: async (file) => ((await clientMethod("desktopShell.downloadUrl")?.(file)) ?? null) as string | null,
    watchSignInUrl(listener) {
      const timer = setInterval(async () => {
        const url = await ask("desktopAuth.getSignInBrowserUrl");
        if (typeof url === "string") listener(url);
      }, 1_000);
      return () => clearInterval(timer);
    },
    cancelSignIn: () => void ask("desktopAuth.cancelSignInWithBrowser"),
    forget({ alias, instanceId, providerInstanceId, project: { id: projectId, fingerprint: projectFingerprint } }) {
      void ask("desktopForgebay.removeLocalPreviewExecutionInstance", instanceId);
      void ask("desktopForgebay.cleanupDestroyedProject", {
        alias,
        providerInstanceId,
        projectId,
        projectFingerprint,
      });
    },
    openCheckout: async (checkout) =>
      (await clientMethod("desktopShell.openBillingCheckoutWindow")?.(checkout)) === true,
  };
}

function describeSelection(machine: MachineSummary | undefined) {
  if (!machine) return { menu: null, ports: null, localPreview: null };
  const { alias, instanceId, provider, power, project } = machine;
  const powerState = power === "running" ? "running" : "sleeping";
  const ports = {
    primaryAlias: alias,
    primaryInstanceId: instanceId,
    executionInstanceId: instanceId,
    computeProvider: provider,
    projectFingerprint: project.fingerprint,
    portForwarding: project.portForwarding ?? null,
  };
  return {
    menu: {
      alias,
      provider,
      powerState,
      resetTargetInstanceId: instanceId,
      resetTargetLabel: alias,
    },
    ports,
    localPreview: { ...ports, powerState, sleepPending: false },
  };
}

/** A client that lacks the method, or refuses, leaves the page as it is. */
async function ask(path: string, ...args: unknown[]): Promise<unknown> {
  try {
    return await clientMethod(path)?.(...args);
  } catch (error) {
    console.warn(`${path} was refused`, error);
    return null;
  }
}
