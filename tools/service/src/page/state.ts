import type { Machine, Thread } from "../model/model.ts";
import type { Account } from "./accounts.ts";
import type { ClientEvent } from "./client-events.ts";
import type { ClientObject } from "./client-objects.ts";
import type { Route } from "./route.ts";

export type ThreadSummary = Pick<Thread, "id" | "title" | "agent" | "status" | "updatedAt">;
export type MachineSummary = Omit<Machine, "ownerId" | "initStatus" | "wakesAt"> & { threads: ThreadSummary[] };

export interface Overview {
  viewer: { name: string; email: string } | null;
  machines: MachineSummary[];
}

/** A local address of a machine's port, as the desktop client reports it. */
export interface PortEntry {
  remotePort: number;
  localPort: number | null;
  status: string;
}

export interface PageState {
  route: Route;
  /** Null until the backend answered. */
  overview: Overview | null;
  /** The thread of the route: undefined while it is awaited, null when there is none. */
  thread: Thread | null | undefined;
  online: boolean;
  /** What the person is told about the last thing they did. */
  notice: string | null;
  accounts: Account[];
  signIn: { running: boolean; browserUrl: string | null };
  clientObjects: ClientObject[];
  clientEvents: ClientEvent[];
  chosenMethod: string | null;
  result: { text: string; failed: boolean } | null;
  portEntries: PortEntry[];
  detailsOpen: boolean;
  terminalOpen: boolean;
  dark: boolean;
}

/** What people can do in the views. */
export interface Actions {
  go(route: Partial<Route>): void;
  /** False when the text did not go out. */
  send(text: string, agent: Thread["agent"]): Promise<boolean>;
  addressOf(storageId: string): string;
  download(file: { name: string; storageId: string }): Promise<unknown>;
  setPower(machine: MachineSummary): Promise<unknown>;
  signIn(): Promise<void>;
  cancelSignIn(): void;
  switchAccount(account: Account): Promise<unknown>;
  signOut(): Promise<unknown>;
  chooseMethod(path: string): void;
  callMethod(args: string | File[]): Promise<void>;
  toggleDetails(): void;
  toggleTerminal(): void;
  startTrial(): Promise<unknown>;
  toggleTheme(): void;
}

export function selectedMachine({ route, overview, thread }: PageState): MachineSummary | undefined {
  const machines = overview?.machines ?? [];
  const named = machines.find(({ alias }) => alias === route.box);
  return named ?? (route.thread ? machines.find(({ instanceId }) => instanceId === thread?.instanceId) : machines[0]);
}
