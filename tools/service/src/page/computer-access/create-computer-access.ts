import type { BackendLink } from "../backend-link.ts";
import { type ComputerAccessSettingsState, client } from "../client.ts";
import { describeFailure } from "../format.ts";
import type { PageState } from "../state.ts";
import type { ComputerActions } from "./computer-actions.ts";
import { computerView } from "./computer-view.ts";

/** Shows what agents may do on this computer, and lets the person act as an agent or the phone. */
export function createComputerAccess({
  backend,
  onChange,
  tell,
}: {
  backend(): Pick<BackendLink, "call">;
  onChange(): void;
  /** Shows why the person's last action failed; null clears the message. */
  tell(failure: string | null): void;
}) {
  let access: ComputerAccessSettingsState | null = null;
  const actions: ComputerActions = {
    client: (request) => void attempt(request),
    service: (name, args = {}) => void attempt(() => backend().call(`workbench:${name}`, args)),
    setSetting: ({ choice, id, scope }) =>
      void attempt(async () => {
        // Removes this computer's permission, too. Otherwise, the next "Always allow" would count without being
        // confirmed here.
        if (choice !== "always") await client.desktopComputerAccess?.removeAlwaysAllow({ scope, id });
        await backend().call("onboxAgentComputerAccess:setForViewer", { scope, id, choice });
      }),
  };
  client.desktopComputerAccess?.subscribe(() => void refresh());
  void refresh();
  return (page: PageState) => computerView(page, access, actions);

  async function attempt(work: () => unknown): Promise<void> {
    tell(
      await Promise.resolve()
        .then(work)
        .then(() => null, describeFailure),
    );
  }

  async function refresh(): Promise<void> {
    access = (await client.desktopComputerAccess?.getState().catch(() => null)) ?? null;
    onChange();
  }
}
