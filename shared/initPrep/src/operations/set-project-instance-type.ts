import { readText } from "@orvane/forgebay-core/read-value";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import { normalizeOptionalProjectInstanceTypeKey } from "../state/request-values.ts";
import type { InstanceTypeRequest, Sent } from "./requests.ts";

/** Stores the kind of machine that the project gets. */
export async function setProjectInstanceType(
  { changeState }: LocalPrepContext,
  request: Sent<InstanceTypeRequest>,
): Promise<DesktopLocalPrepSnapshot> {
  const resourceConfigKey = normalizeOptionalProjectInstanceTypeKey(request.resourceConfigKey);
  if (!resourceConfigKey) throw new Error("Desktop local prep instance type is required.");
  return changeState((state) => {
    if (state.backendJob || readText(state.upload.manifest?.jobId)) {
      throw new Error("Cannot change the instance type after remote setup has started.");
    }
    state.resourceConfigKey = resourceConfigKey;
    state.latestError = null;
    state.currentMessage = "Project instance type was updated.";
  });
}
