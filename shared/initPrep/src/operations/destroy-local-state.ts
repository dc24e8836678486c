import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { createDestroyedLocalPrepSnapshot, type StatelessProjectSnapshot } from "../state/local-prep-snapshot.ts";
import { normalizeSelectedAgents } from "../state/request-values.ts";
import { createInitJobCalls, type InitJobService } from "../upload/init-job-service.ts";
import { destroyRemoteInit } from "./destroy-remote-init.ts";
import type { GiveUpRequest, Sent } from "./requests.ts";

/** Gives up a project: deletes what the service has of it, then what this computer has. */
export function createDestroyLocalState({ controlPlaneClient }: { controlPlaneClient: InitJobService }) {
  return async function destroyLocalState(
    context: LocalPrepContext,
    request: Sent<GiveUpRequest>,
  ): Promise<StatelessProjectSnapshot> {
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
