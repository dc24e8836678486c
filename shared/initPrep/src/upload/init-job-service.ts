import { isServiceRefusal } from "@orvane/forgebay-core/service-refusal";
import { untilAborted } from "@orvane/forgebay-core/time-limit";
import type { RepoIdentity } from "../project/repo-identity.ts";

/** What the service offers for the job that turns a project into a machine. Its refusals are told by `isServiceRefusal`. */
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

/** Asks the service about one project. */
export type CallInitJobService = (operation: InitJobOperation, request: object) => Promise<unknown>;

export function createInitJobCalls({
  confirmAccount,
  controlPlaneClient,
  repo: { fingerprint: projectFingerprint, projectId },
  signal,
}: {
  /** Answers count only for the account that the work began with. */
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
    // Where no answer came, nobody could say who is signed in, either: that would only take as long again.
    if (failure === null || isServiceRefusal(failure)) await confirmAccount();
    return answer;
  };
}
