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
  /** The last one that the client named; empty while the service has no bundle. */
  let jobId = "";
  let job: InitJob | null = null;
  /** What the client has been asked for, as long as the job wants it. After a retry, another machine wants the key. */
  let asked = "";
  let stop = () => {};
  const describeJob = () => ({ jobId, projectFingerprint: repo.fingerprint, projectId: repo.projectId });
  return {
    /** Call it with each snapshot. */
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
    /** Null once the service has given it up. */
    readJob: () => job,
    retry: () => ask(() => desktopInit.retryRecoverableFailure(describeJob()).then(readSnapshot)),
    stop(): void {
      asked = "";
      stop();
    },
  };

  /** The client passes on what the service says. */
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

  /** Tries until it is done or no longer wanted: nobody else asks the client for it. */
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

/** What the machine needs of the client. */
interface Wanted {
  name: string;
  request(): Promise<AnyLocalPrepSnapshot>;
}
