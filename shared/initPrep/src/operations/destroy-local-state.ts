import type { JsonRecord } from "@orvane/forgebay-core/read-value";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { createDestroyedLocalPrepSnapshot, type DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import { normalizeSelectedAgents } from "../state/request-values.ts";
import { createInitJobCalls, type InitJobService } from "../upload/init-job-service.ts";
import { destroyRemoteInit } from "./destroy-remote-init.ts";

/** Gives a project up: first what the service has of it, then what this computer has. */
export function createDestroyLocalState({ controlPlaneClient }: { controlPlaneClient: InitJobService }) {
  return async function destroyLocalState(
    context: LocalPrepContext,
    request: Readonly<JsonRecord>,
  ): Promise<DesktopLocalPrepSnapshot> {
    const { repo } = context;
    const selectedAgents = normalizeSelectedAgents(request.selectedAgents);
    return context.takeOver(async () => {
      const state = await context.loadState();
      const { resourceConfigKey } = state ?? {};
      const snapshot = createDestroyedLocalPrepSnapshot({ repo, resourceConfigKey, selectedAgents });
      await destroyRemoteInit(createInitJobCalls({ ...context, controlPlaneClient }), { request, state });
      await context.removeState();
      return snapshot;
    });
  };
}
