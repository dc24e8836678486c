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
  /** What the site says about the last attempt. */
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
    /** With what each agent signs in; null for one that can't. */
    connections: Record<Thread["agent"], string | null>;
    /** The names of those that are connected. */
    outsideAccounts: { aws: string | null; googleCloud: string | null };
    /** Each with the agents that have signed in there. */
    mcpServers: { connectionId: string; name: string; url: string; agents: string[] }[];
    computerAccess: ComputerAccessOverview;
  } | null;
  machines: MachineSummary[];
}

/** What agents ask of the viewer's computer, as the service sees it. */
export interface ComputerAccessOverview {
  /** The one that they turn to. */
  computer: string | null;
  /** Newest first. */
  requests: ComputerRequest[];
  phone: string | null;
  /** While a phone asks to be paired. */
  pairingCode: string | null;
  /** Every project, and those of its forgebays that differ from it. */
  settings: ComputerAccessSetting[];
}

/** What a project's or forgebay's agents may do on the viewer's computer, once that agrees. */
export interface ComputerAccessSetting {
  scope: "forgebay" | "project";
  id: string;
  name: string;
  choice: "always" | "ask" | "off";
}

export type PortRules = Omit<ProjectPortForwardingSettings, "configurationRevision">;

/** Put to the person before something is done. */
export interface Question {
  title: string;
  text: string;
  verb: string;
  act(): unknown;
}

export interface PageState extends AttachmentsState {
  route: Route;
  /** Null until the backend answered. */
  overview: Overview | null;
  /** The thread of the route: undefined while it is awaited, null when there is none. */
  thread: Thread | null | undefined;
  online: boolean;
  /** What the person is told about the last thing they did. */
  notice: string | null;
  question: Question | null;
  /** The threads, or machines for new ones, to which a text is under way. */
  sending: string[];
  accounts: Account[];
  signIn: { running: boolean; browserUrl: string | null };
  clientObjects: ClientObject[];
  clientEvents: ClientEvents[];
  chosenMethod: string | null;
  result: ClientAnswer | null;
  portEntries: SelectedPortState["entries"];
  /** The machine on which the account keeps localhost; without one it follows the selection. */
  localhostOwner: SelectedPortState["localhostOwner"];
  /** Null while the client has none of the machine to which its ports belong. */
  localPreview: SelectedPortState["localPreview"] | null;
  detailsOpen: boolean;
  /** Null until the person chooses. */
  terminalOpen: boolean | null;
  browserOpen: boolean;
  /** Whether the machine's editor stands in place of the thread. */
  ideOpen: boolean;
  /** What the client's settings say of the workbench; null in an ordinary browser. */
  settings: DesktopSettingsState["settings"]["app"]["workbench"] | null;
  /** Whether each entry of a thread says where it comes from. */
  showsProvenance: boolean;
  dark: boolean;
}

/** What people can do in the views. */
export interface Actions {
  go(route: Partial<Route>): void;
  attachments: Attachments;
  /** While the agent works, the text waits for its answer or reaches it at once. False when the text did not go out. */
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
  /** Has the port on another local one, or back on its own. */
  useAlternatePort(port: number, isUsed: boolean): void;
  /** None has it follow the selection again. */
  keepLocalhost(machine: MachineSummary | null): void;
  /** Whether the selected machine's pages have addresses of their own on this computer. */
  keepAddresses(areKept: boolean): Promise<unknown>;
  wakeOnRequest(wakes: boolean): Promise<unknown>;
  /** False when they were refused. */
  setPortRules(machine: MachineSummary, rules: PortRules): Promise<boolean>;
  toggleDetails(): void;
  showDetails(): void;
  toggleTerminal(): void;
  toggleBrowser(): void;
  /** Does one thing at the site in the machine's browser. */
  visitSite(machine: MachineSummary, step: string, details?: object): Promise<unknown>;
  toggleIde(): void;
  showProvenance(shows: boolean): void;
  startTrial(): Promise<unknown>;
  toggleTheme(): void;
}

/** Until the person chooses, the startup layout does. Beside the thread, it starts no agent that wasn't there. */
export function isTerminalOpen({ settings, terminalOpen, thread }: PageState): boolean {
  const layout = settings?.defaultLayout;
  return terminalOpen ?? (layout === "terminal" || (layout === "split" && thread?.codex !== undefined));
}

export function selectedMachine({ route, overview, thread }: PageState): MachineSummary | undefined {
  const machines = overview?.machines ?? [];
  const named = machines.find(({ alias }) => alias === route.box);
  return named ?? (route.thread ? machines.find(({ instanceId }) => instanceId === thread?.instanceId) : machines[0]);
}
