import { asRecord, readRecord, readText } from "@orvane/forgebay-core/read-value";
import { delay } from "@orvane/forgebay-core/time-limit";
import type { RepoIdentity } from "../project/repo-identity.ts";

const REMOTE_DESTROY_POLL_INTERVAL_MS = 1_000;
const REMOTE_DESTROY_TIMEOUT_MS = 120_000;

/** What the service does with the job that turns a project into a machine. */
export interface InitJobService {
  destroyDesktopInitAndStartOver(job: InitJobReference): Promise<unknown>;
  fetchDesktopInitJobProgress(job: InitJobReference): Promise<unknown>;
}

interface InitJobReference {
  jobId: string;
  projectFingerprint: string;
  projectId: string;
}

export interface RemoteInit {
  controlPlaneClient: InitJobService;
  jobId: string;
  repo: Pick<RepoIdentity, "fingerprint" | "projectId">;
}

/** Has the service end a project's job and everything that it made. Resolves when nothing of it is left. */
export async function destroyRemoteInit(remote: RemoteInit): Promise<void> {
  const { destroyed } = readRecord(await remote.controlPlaneClient.destroyDesktopInitAndStartOver(refer(remote)));
  if (destroyed !== false) await waitForRemoteDestroyCompletion(remote);
}

export async function waitForRemoteDestroyCompletion(remote: RemoteInit): Promise<void> {
  const deadline = Date.now() + REMOTE_DESTROY_TIMEOUT_MS;
  for (;;) {
    const job = asRecord(readRecord(await remote.controlPlaneClient.fetchDesktopInitJobProgress(refer(remote))).job);
    if (!job) return;
    if (job.cleanupStatus === "failed") {
      throw new Error(readText(readRecord(job.lastError).message) || "Desktop init remote cleanup failed.");
    }
    if (job.status === "destroyed" || job.phase === "destroyed") return;
    if (Date.now() >= deadline) throw new Error("Timed out waiting for desktop init remote cleanup.");
    await delay(REMOTE_DESTROY_POLL_INTERVAL_MS);
  }
}

function refer({ jobId, repo }: RemoteInit): InitJobReference {
  return { jobId, projectFingerprint: repo.fingerprint, projectId: repo.projectId };
}
