import { isServiceRefusal } from "@orvane/forgebay-core/service-refusal";
import { untilAborted } from "@orvane/forgebay-core/time-limit";
import type { RepoIdentity } from "../project/repo-identity.ts";

/** What the service offers for the job that turns a project into a machine. `isServiceRefusal` detects its refusals. */
export type InitJobService = Record<InitJobOperation, (request: object) => Promise<unknown>>;

type InitJobOperation =
  | "abortDesktopInitMultipartUpload"
  | "commitDesktopInitDecryptKeyEnvelope"
  | "commitDesktopInitUpload"
  | "completeDesktopInitMultipartUpload"
  | "createDesktopInitUploadSession"
  | "destroyDesktopInitAndStartOver"
  | "fetchDesktopInitJobProgress"
  | "fetchDesktopInitMarkerRepairState"
  | "listDesktopInitMultipartUploadedParts"
  | "refreshDesktopInitMultipartUploadParts"
  | "startOrResumeDesktopInitJob";

/** Calls the service for one project. */
export type CallInitJobService = (operation: InitJobOperation, request: object) => Promise<unknown>;

export function createInitJobCalls({
  confirmAccount,
  controlPlaneClient,
  repo: { fingerprint: projectFingerprint, projectId },
  signal,
}: {
  /** Throws unless the account that the work began with is still signed in: answers are valid only for that account. */
  confirmAccount(): Promise<void>;
  controlPlaneClient: InitJobService;
  repo: Pick<RepoIdentity, "fingerprint" | "projectId">;
  signal?: AbortSignal;
}): CallInitJobService {
  return async (operation, request) => {
    signal?.throwIfAborted();
    const call = controlPlaneClient[operation]({ ...request, projectFingerprint, projectId });
    const answer = signal ? untilAborted(call, signal) : call;
    const failure = await answer.then(
      () => null,
      (error: unknown) => error,
    );
    // Without an answer, the service couldn't confirm the account, either: asking would only take as long again.
    if (failure === null || isServiceRefusal(failure)) await confirmAccount();
    return answer;
  };
}
