import type { ComputerAccessSetting } from "../state.ts";

export interface ComputerActions {
  /** Asks the client for something, and shows why it refused. */
  client(request: () => Promise<unknown>): void;
  /** Calls the service as an agent or the person's phone would. */
  service(name: string, args?: Record<string, unknown>): void;
  setSetting(setting: Omit<ComputerAccessSetting, "name">): void;
}
