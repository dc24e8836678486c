import type { ProjectPortForwardingSettings } from "@orvane/port-forwarding/project-port-forwarding-policy";
import type { ComputerRequest, Machine, Thread } from "../model/model.ts";
import type { Account } from "./accounts.ts";
import type { Attachments, AttachmentsState } from "./attachments/create-attachments.ts";
import type { DesktopSettingsState, SelectedPortState } from "./client.ts";
import type { ClientEvents } from "./client-events.ts";
import type { ClientAnswer, ClientObject } from "./client-objects.ts";
import type { Route } from "./route.ts";

export type ThreadSummary = Pick<Thread, "id" | "title" | "agent" | "status" | "updatedAt">;
export type MachineSummary = Omit<Machine, "ownerId" | "grantScope" | "initStatus" | "site" | "wakesAt"> & {
  grantScope: NonNullable<Machine["grantScope"]>;
  threads: ThreadSummary[];
  site: SiteSummary;
};

/** The practice site as the machine's browser shows it. */
export interface SiteSummary {
  name: string;
  origin: string;
  signedInAs: string | null;
  /** The site's message about the last attempt. */
  remark: string | null;
  hasPasskey: boolean;
  isWaiting: boolean;
}

export interface Overview {
  /** What "~" stands for in a path that people type: service and client run on the same computer. */
  homeDir: string;
  viewer: {
    name: string;
    email: string;
    agents: Thread["agent"][];
    /** What each agent signs in with; null for one that isn't connected. */
    connections: Record<Thread["agent"], string | null>;
    /** The names of the connected accounts; null where there is none. */
    outsideAccounts: { aws: string | null; googleCloud: string | null };
    /** The viewer's MCP servers, each with the agents that have signed in there. */
    mcpServers: { connectionId: string; name: string; url: string; agents: string[] }[];
    computerAccess: ComputerAccessOverview;
  } | null;
  machines: MachineSummary[];
}

/** What agents ask of the viewer's computer, as the service sees it. */
export interface ComputerAccessOverview {
  /** The name of the computer that the agents use, if there is one. */
  computer: string | null;
  /** Newest first. */
  requests: ComputerRequest[];
  phone: string | null;
  /** Set while a phone asks to be paired. */
  pairingCode: string | null;
  /** One for every project, and one for each forgebay with a setting of its own. */
  settings: ComputerAccessSetting[];
}

/** What a project's or forgebay's agents may do on the viewer's computer, if that computer allows it, too. */
export interface ComputerAccessSetting {
  scope: "forgebay" | "project";
  id: string;
  name: string;
  choice: "always" | "ask" | "off";
}

export type PortRules = Omit<ProjectPortForwardingSettings, "configurationRevision">;

/** An action that the person has to confirm first. */
export interface Question {
  title: string;
  text: string;
  verb: string;
  act(): unknown;
}

export interface PageState extends AttachmentsState {
  route: Route;
  /** The viewer and the machines to show. Null until the backend has answered. */
  overview: Overview | null;
  /** The thread that the address names: undefined while it's loading, null if there is none. */
  thread: Thread | null | undefined;
  online: boolean;
  /** The message about the person's last action. */
  notice: string | null;
  question: Question | null;
  /** The ids of threads to which a text is being sent; for a new thread, its machine's. */
  sending: string[];
  accounts: Account[];
  signIn: { running: boolean; browserUrl: string | null };
  clientObjects: ClientObject[];
  clientEvents: ClientEvents[];
  chosenMethod: string | null;
  result: ClientAnswer | null;
  portEntries: SelectedPortState["entries"];
  /** The machine on which localhost is kept; without one, localhost follows the selection. */
  localhostOwner: SelectedPortState["localhostOwner"];
  /** The stable addresses of the machine whose ports are in `portEntries`; null while the client has none for it. */
  localPreview: SelectedPortState["localPreview"] | null;
  detailsOpen: boolean;
  /** The person's choice: whether the terminal is open. Null while the startup layout decides. */
  terminalOpen: boolean | null;
  browserOpen: boolean;
  /** Whether the machine's editor stands in place of the thread. */
  ideOpen: boolean;
  /** The workbench's part of the client's settings; null in an ordinary browser. */
  settings: DesktopSettingsState["settings"]["app"]["workbench"] | null;
  /** Whether each entry of a thread says where it comes from. */
  showsProvenance: boolean;
  dark: boolean;
}

/** What people can do in the views. */
export interface Actions {
  go(route: Partial<Route>): void;
  attachments: Attachments;
  /** If the agent is working, `waits` keeps the text back until it has answered. False when the text wasn't sent. */
  send(text: string, agent: Thread["agent"], options: { waits: boolean }): Promise<boolean>;
  addressOf(storageId: string): string;
  download(file: { name: string; storageId: string }): Promise<unknown>;
  setPower(machine: MachineSummary): Promise<unknown>;
  /** Ends what runs on the machine. False when that failed. */
  stopProcesses(machine: MachineSummary): Promise<boolean>;
  restart(machine: MachineSummary): Promise<unknown>;
  deleteMachine(machine: MachineSummary): Promise<unknown>;
  useAgents(agents: Thread["agent"][]): Promise<unknown>;
  ask(question: Question | null): void;
  tell(notice: string): void;
  signIn(): Promise<void>;
  cancelSignIn(): void;
  switchAccount(account: Account): Promise<unknown>;
  signOut(): Promise<unknown>;
  chooseMethod(path: string): void;
  callMethod(args: string | File[]): Promise<void>;
  /** Forwards the port to another local port or, if `isUsed` is false, to the one of the same number again. */
  useAlternatePort(port: number, isUsed: boolean): void;
  /** Keeps localhost on the given machine, whichever is selected. With null, localhost follows the selection again. */
  keepLocalhost(machine: MachineSummary | null): void;
  /** Sets whether the selected machine's pages have addresses of their own on this computer. */
  keepAddresses(areKept: boolean): Promise<unknown>;
  wakeOnRequest(wakes: boolean): Promise<unknown>;
  /** Returns false if the rules were refused. */
  setPortRules(machine: MachineSummary, rules: PortRules): Promise<boolean>;
  toggleDetails(): void;
  showDetails(): void;
  toggleTerminal(): void;
  toggleBrowser(): void;
  /** Takes a step at the sample site in the machine's browser, such as signing out. */
  visitSite(machine: MachineSummary, step: string, details?: object): Promise<unknown>;
  toggleIde(): void;
  showProvenance(shows: boolean): void;
  startTrial(): Promise<unknown>;
  toggleTheme(): void;
}

/** Until the person chooses, the startup layout decides. "split" opens no terminal that would start a new agent. */
export function isTerminalOpen({ settings, terminalOpen, thread }: PageState): boolean {
  const layout = settings?.defaultLayout;
  return terminalOpen ?? (layout === "terminal" || (layout === "split" && thread?.codex !== undefined));
}

export function selectedMachine({ route, overview, thread }: PageState): MachineSummary | undefined {
  const machines = overview?.machines ?? [];
  const named = machines.find(({ alias }) => alias === route.box);
  return named ?? (route.thread ? machines.find(({ instanceId }) => instanceId === thread?.instanceId) : machines[0]);
}
