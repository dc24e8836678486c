import type { BackendLink } from "../backend-link.ts";
import { clientMethod } from "../client-objects.ts";
import { describeFailure } from "../format.ts";
import type { ComputerAccessSetting, PageState } from "../state.ts";
import { computerView } from "./computer-view.ts";

/** As the client tells it. */
export interface ClientAccess {
  available: boolean;
  status: "account_mismatch" | "connecting" | "moved" | "not_available" | "off" | "on" | "paused";
  email: string | null;
  movedTo: string | null;
  phone: { name: string } | null;
  alwaysAllow: AllowedSource[];
  listsReset: boolean;
}

export interface AllowedSource {
  scope: "forgebay" | "project";
  id: string;
  name: string;
  templateBox: boolean;
  endsAt: number | null;
}

export interface ComputerActions {
  /** Asks the client for something that it offers pages. */
  client(method: string, argument?: unknown): void;
  /** Plays an agent or the phone. */
  service(name: string, args?: Record<string, unknown>): void;
  setSetting(setting: Omit<ComputerAccessSetting, "name">): void;
}

/** What agents may do on this computer, and a way to play the agents and the phone. */
export function createComputerAccess(onChange: () => void, backend: () => Pick<BackendLink, "call">) {
  let access: ClientAccess | null = null;
  let failure: string | null = null;
  const actions: ComputerActions = {
    client: (method, argument) =>
      void attempt(() =>
        clientMethod(`desktopComputerAccess.${method}`)?.(...(argument === undefined ? [] : [argument])),
      ),
    service: (name, args = {}) => void attempt(() => backend().call(`workbench:${name}`, args)),
    setSetting: ({ choice, id, scope }) =>
      void attempt(() => backend().call("onboxAgentComputerAccess:setForViewer", { scope, id, choice })),
  };
  clientMethod("desktopComputerAccess.subscribe")?.(() => void refresh());
  void refresh();
  return (page: PageState) => computerView(page, access, failure, actions);

  async function attempt(work: () => unknown): Promise<void> {
    failure = await Promise.resolve()
      .then(work)
      .then(() => null, describeFailure);
    onChange();
  }

  async function refresh(): Promise<void> {
    const answer = await Promise.resolve(clientMethod("desktopComputerAccess.getState")?.()).catch(() => null);
    access = (answer as ClientAccess | undefined) ?? null;
    onChange();
  }
}
