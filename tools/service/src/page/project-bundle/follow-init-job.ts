import type { AnyLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import { client } from "../client.ts";
import type { ProjectRequests } from "../project-setup/create-scan-actions.ts";

export type InitJobFollower = ReturnType<typeof createInitJobFollower>;

/** The service's work on the project's machine. */
export interface InitJob {
  jobId: string;
  phase: string;
  status: string;
  lastError?: { message?: string } | null;
  remoteDecryptPublicKey?: unknown;
  uploadManifest?: { encryption: { keyEnvelopeStatus: string } } | null;
}

const RETRY_MS = 5_000;

/** Follows the service's work on a machine, and has the client do its part as soon as it is wanted. */
export function createInitJobFollower({ ask, onChange, readSnapshot, repo }: ProjectRequests & { onChange(): void }) {
  const desktopInit = client.desktopInit!;
  /** The id of the job that the client last named; empty while the service has no bundle. */
  let jobId = "";
  let job: InitJob | null = null;
  /** The name of the request that the job needs now, else empty: after a retry, another machine needs the key again. */
  let asked = "";
  let stop = () => {};
  const describeJob = () => ({ jobId, projectFingerprint: repo.fingerprint, projectId: repo.projectId });
  return {
    /** Call it after each new snapshot. */
    follow(): void {
      const { backendJob, upload } = readSnapshot();
      const isCommitted = upload.status === "committed" || upload.status === "key_envelope_sent";
      const known = isCommitted ? (backendJob as InitJob | null) : null;
      if ((known?.jobId ?? "") === jobId) return;
      stop();
      stop = () => {};
      jobId = known?.jobId ?? "";
      job = known;
      asked = "";
      if (known) stop = desktopInit.subscribeProgress(describeJob(), hear);
    },
    isFollowing: () => jobId !== "",
    /** The job as last reported. Null if there is none yet, or the service has given it up. */
    readJob: () => job,
    retry: () => ask(() => desktopInit.retryRecoverableFailure(describeJob()).then(readSnapshot)),
    stop(): void {
      asked = "";
      stop();
    },
  };

  /** Receives the service's reports, which the client passes on. */
  function hear(progress: unknown): void {
    const { job: next } = progress as { job?: InitJob | null };
    if (next !== undefined) take(next);
  }

  function take(next: InitJob | null): void {
    job = next;
    onChange();
    const wanted = next && findWanted(next);
    const isNew = wanted?.name !== asked;
    asked = wanted?.name ?? "";
    if (wanted && isNew) void fulfil(wanted);
  }

  /** Repeats the request until it succeeds or is no longer wanted: nothing else asks the client for it. */
  async function fulfil({ name, request }: Wanted): Promise<void> {
    let isDone = false;
    await ask(async () => {
      const snapshot = await request();
      isDone = true;
      return snapshot;
    });
    const again = () => asked === name && void fulfil({ name, request });
    if (!isDone) setTimeout(again, RETRY_MS);
  }

  function findWanted(backendJob: InitJob): Wanted | null {
    const { phase, remoteDecryptPublicKey: remotePublicKey, uploadManifest } = backendJob;
    if (phase === "complete")
      return { name: "finish", request: () => desktopInit.finalizeAfterCompletion({ repo, backendJob }) };
    if (phase === "awaiting_decrypt_key_envelope" && remotePublicKey) {
      return {
        name: "send the key",
        request: () => desktopInit.sendLocalDecryptKeyEnvelope({ repo, remotePublicKey }),
      };
    }
    const isExtracted = uploadManifest?.encryption.keyEnvelopeStatus === "extracted";
    return isExtracted
      ? { name: "clean up", request: () => desktopInit.cleanupAfterRemoteExtraction({ repo, backendJob }) }
      : null;
  }
}

/** A request that the client has to make so that the job can go on. */
interface Wanted {
  name: string;
  request(): Promise<AnyLocalPrepSnapshot>;
}
