import type { CopyableItem } from "../computer-access-copy-inspection.ts";
import type { GetRequest } from "../computer-access-request.ts";
import { type ComputerAccessFiles, readFailureReason } from "../files/create-computer-access-files.ts";
import type { BackendCalls } from "./create-backend-calls.ts";

/** Why a request doesn't run, as the agent is told. */
export interface Refusal {
  reason: "away" | "blocked_path" | "denied" | "failed" | "not_found" | "too_large";
  /** Set only if the reason is "failed". */
  failureReason?: "read_denied" | "read_failed";
}

/** Looks at what the agent wants a copy of, before anyone is asked. */
export async function inspectRequest(
  { payload, requestId }: GetRequest,
  { backend, files }: { backend: BackendCalls; files: Pick<ComputerAccessFiles, "inspect"> },
): Promise<CopyableItem | Refusal> {
  try {
    const inspection = await files.inspect(payload.path);
    return inspection.status === "ok" ? inspection : { reason: inspection.status };
  } catch (error) {
    backend.logEvent("inspect_failed", { request_id: requestId, error });
    return { reason: "failed", failureReason: readFailureReason(error) };
  }
}

/** Tells the service the size and the warnings, so that the phone can show them, too. */
export async function reportInspection(
  requestId: string,
  { cloudOnlyCount, fileCount, itemKind, sensitive, sizeBytes }: CopyableItem,
  backend: BackendCalls,
): Promise<void> {
  const inspection = { itemKind, sizeBytes, fileCount, cloudOnlyCount, sensitive };
  await backend.tell("reportCopyInspection", { requestId, inspection });
}
