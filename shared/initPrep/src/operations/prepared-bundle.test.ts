/*
 * Checks what happens to a finished bundle: when it is forgotten, uploaded, cleaned up after the
 * machine has it, or dropped to go back to the review. `begin` builds a project with an encrypted
 * bundle, a key file and a committed upload, and a test replaces single answers of the job service
 * or fields of the state. Most tests compare two things, the state read back by `readState` and
 * the names from `listFiles`, because the two have to change in a certain order. Some look at the
 * files from within `onEvent`, at the moment when a snapshot is sent.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { buildSkippedRepoSshSetup, type RepoSshSetup } from "../git-access/repo-ssh-setup.ts";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";
import { createUploadState } from "../state/upload-progress.ts";
import { createPreparedProject } from "../testing/create-prepared-project.ts";
import { createTestInitJobService } from "../testing/create-test-init-job-service.ts";
import { createTestScans } from "../testing/create-test-scans.ts";
import type { InitJobService } from "../upload/init-job-service.ts";
import { createDesktopLocalPrepService } from "./create-local-prep-service.ts";

const job = { jobId: "job-1", phase: "remote_provisioning", status: "remote_active" };
/**
 * The same job, plus the manifest that says the machine has taken the key out. Cleaning up waits
 * for exactly this difference.
 */
const extracted = { ...job, uploadManifest: { encryption: { keyEnvelopeStatus: "extracted" } } };

/** A project whose bundle the service has taken over. */
function begin(answers: Partial<InitJobService> = {}, fields: Partial<DesktopLocalPrepState> = {}) {
  const project = createPreparedProject({ accountScope: null, files: { "a.txt": "a" } });
  const { homeDir, readState, repo, root, stateDir } = project;
  const encryptedPath = join(stateDir, "bundle/init-input.tar.gz.enc");
  // `write` takes paths relative to the root, so the root and one slash are cut off the absolute
  // ones.
  project.write({
    [encryptedPath.slice(root.length + 1)]: "encrypted",
    [join(stateDir, "pending-bundle-data-key.json").slice(root.length + 1)]: JSON.stringify({ dataKeyBase64: "short" }),
  });
  const { bundle, upload } = readState();
  // `fields` comes last and can replace whatever is set here, such as the committed upload.
  project.changeState({
    phase: "remote_provisioning",
    backendJob: job,
    bundle: { ...bundle!, encryptedPath },
    upload: { ...upload, status: "committed" },
    ...fields,
  });
  const onEvent = vi.fn();
  const service = createDesktopLocalPrepService({
    controlPlaneClient: createTestInitJobService(answers),
    homeDir,
    onEvent,
    ...createTestScans(),
  });
  // Sorted, because the order of a directory listing isn't fixed. The names of folders are in it
  // too.
  const listFiles = () => readdirSync(stateDir, { recursive: true }).sort();
  return { ...project, listFiles, onEvent, request: { repo }, service };
}

test("the state forgets a bundle before its files are deleted, so that half a bundle never counts as whole", async () => {
  // A fresh upload state takes the place of the committed one, so the bundle may still be dropped.
  const { onEvent, readState, request, service, stagingRoot } = begin({}, { upload: createUploadState() });
  // Runs while the event is being sent: the state must have lost its bundle already, with the
  // files still there. If the client ended at this point, the state would name no bundle that is
  // half deleted.
  onEvent.mockImplementation(() => expect([readState().bundle, existsSync(stagingRoot)]).toEqual([null, true]));
  await service.setAgentThreadImportSelection({ ...request, selection: {} });
  // Without this, the check inside the mock could be skipped without anyone noticing.
  expect(onEvent).toHaveBeenCalledOnce();
  expect(existsSync(stagingRoot)).toBe(false);
});

test("the bundle and its key are deleted once the machine has everything, and not before", async () => {
  const { listFiles, request, service } = begin();
  const before = listFiles();
  // The job has no manifest yet, so nothing may be deleted: the machine could still need the
  // bundle or its key.
  expect(await service.cleanupAfterRemoteExtraction({ ...request, backendJob: job })).toMatchObject({
    currentMessage: "Waiting for remote bundle extraction.",
  });
  expect(listFiles()).toEqual(before);
  expect(await service.cleanupAfterRemoteExtraction({ ...request, backendJob: extracted })).toMatchObject({
    bundle: null,
    backendJob: extracted,
    upload: { status: "key_envelope_sent", manifest: extracted.uploadManifest },
  });
  // Both folders remain but are empty, and the key file is gone.
  expect(listFiles()).toEqual(["bundle", "bundle-staging", "desktop-prep-state.json"]);
});

test.each([
  ["announced", { repairable: true, job: { ...job, phase: "complete", alias: "shop-2" } }, "repaired"],
  ["known already", { repairable: false }, "skipped"],
])("a finished machine is %s to other programs on this computer", async (_name, answer, localMarkerRepair) => {
  const project = begin({ fetchDesktopInitMarkerRepairState: async () => answer });
  const { listFiles, onEvent, request, service, stateDir } = project;
  // The files must be gone before the phase is "complete": if the client ended just then, nobody would delete them.
  onEvent.mockImplementation(({ phase }) => {
    // Events of other phases pass unchecked, since the files may still be there then.
    if (phase === "complete") expect(listFiles()).toEqual(["desktop-prep-state.json"]);
  });
  // Without a job in the request, the stored one counts. It is still active, so finishing has to
  // wait.
  expect(await service.finalizeCompletedInit(request)).toMatchObject({
    phase: "remote_provisioning",
    currentMessage: "Waiting for desktop setup to finish.",
  });
  expect(await service.finalizeCompletedInit({ ...request, backendJob: { ...job, status: "complete" } })).toMatchObject(
    { phase: "complete", bundle: null, localMarkerRepair },
  );
  expect(listFiles()).toEqual(["desktop-prep-state.json"]);
  // The marker lies one level above the project's folder, so deleting the project's files doesn't
  // touch it.
  const marker = join(stateDir, "../box.json");
  // Both sides become false when there is no marker, so one comparison covers both rows: a marker
  // with the new alias "shop-2" after a repair, and no file if it was skipped.
  expect(existsSync(marker) && JSON.parse(readFileSync(marker, "utf8"))).toEqual(
    localMarkerRepair === "repaired" && {
      fingerprint: "shop-1",
      canonical: "shop-2",
      canonicalWorkdir: "~/shop",
      alias: "shop-2",
      computeProvider: "e2b",
    },
  );
});

// The last column is the verification status after going back. A rebuild asks for a new check only
// if SSH is enabled, while a repair marks the access as failed right away.
test.each<
  [
    name: string,
    operation: "resetForBundleRebuild" | "resetForRepoSshRepair",
    status: RepoSshSetup["status"],
    verified: string,
  ]
>([
  ["Ready to rebuild bundle contents.", "resetForBundleRebuild", "skipped", "not_required"],
  ["Reverify Git access before rebuilding the bundle.", "resetForBundleRebuild", "enabled", "pending"],
  ["Git access needs to be verified again.", "resetForRepoSshRepair", "enabled", "failed"],
])("a project goes back to its review without its job and bundle: %s", async (message, operation, status, verified) => {
  const destroyDesktopInitAndStartOver = vi.fn(async (): Promise<unknown> => ({ destroyed: false }));
  // Just the first call fails. The same operation can then be tried again within one test.
  destroyDesktopInitAndStartOver.mockRejectedValueOnce(new Error("offline"));
  const repoSshSetup = { ...buildSkippedRepoSshSetup({ origin: null }), status, privateKeyBundlePath: "ssh/key" };
  const { listFiles, readState, request, service } = begin({ destroyDesktopInitAndStartOver }, { repoSshSetup });
  const before = [listFiles(), readState()];
  // The remote job has to be given up first. If that fails, files and state stay as they were, so
  // the project doesn't lose track of a job that still runs.
  await expect(service[operation](request)).rejects.toThrow("offline");
  expect([listFiles(), readState()]).toEqual(before);

  expect(await service[operation](request)).toMatchObject({
    ...{ phase: "awaiting_setup_review", currentMessage: message, backendJob: null, bundle: null },
    repoSshSetup: { status, localVerificationStatus: verified },
    setupReviewState: readState().setupReviewState,
    upload: { status: "not_started" },
  });
  // The encrypted bundle, the staged files and the key are all gone; a rebuild starts from the
  // state alone.
  expect(listFiles()).toEqual(["desktop-prep-state.json"]);
});

test("a multipart upload without an id is refused, and not kept for the next attempt", async () => {
  const { readState, request, service } = begin(
    {
      startOrResumeDesktopInitJob: async () => ({ job: { jobId: "job-1" } }),
      // The answer asks for a multipart upload but gives no upload id. Its single part spans the
      // whole file, from byte 0 to the encrypted size, so the missing id is what it is refused
      // for.
      createDesktopInitUploadSession: async (request) => {
        const endByteExclusive = Reflect.get(request, "encryptedSizeBytes");
        const parts = [{ partNumber: 1, startByte: 0, endByteExclusive }];
        return { sessionId: "session-1", uploadStrategy: { kind: "multipart", parts } };
      },
    },
    { phase: "bundle_prepared", backendJob: null, upload: createUploadState() },
  );
  expect(await service.uploadPreparedBundle(request)).toMatchObject({
    latestError: { message: "Desktop init multipart upload id is missing." },
  });
  // If the incomplete session were stored, the next attempt would resume it and fail in the same
  // way.
  expect(readState().upload).toMatchObject({ multipartUpload: null, status: "not_started" });
});

test("an operation that isn't possible says why, and changes nothing", async () => {
  const { changeState, listFiles, readState, request, service } = begin();
  const remotePublicKey = { id: "key-1", publicKeyBase64: Buffer.alloc(31).toString("base64") };
  const before = [listFiles(), readState()];
  // The calls are wrapped in functions so that each starts only when its turn comes, after the one
  // before was refused.
  for (const [attempt, reason] of [
    [() => service.resetForRepoSshRepair(request), "Repo SSH setup is not enabled for Git access repair."],
    [() => service.sendDecryptKeyEnvelope(request), "Remote decrypt public key is not available."],
    [() => service.sendDecryptKeyEnvelope({ ...request, remotePublicKey }), "Destroy and start over."],
  ] as const) {
    await expect(attempt()).rejects.toThrow(reason);
  }
  // One comparison after all three refusals is enough, as a change made by any of them would still
  // show.
  expect([listFiles(), readState()]).toEqual(before);

  // The changes add up: from here the review is missing, and after the next one the job is too.
  changeState({ setupReviewState: null });
  await expect(service.resetForBundleRebuild(request)).rejects.toThrow("Approve the setup review");
  changeState({ backendJob: null });
  await expect(service.sendDecryptKeyEnvelope(request)).rejects.toThrow("Desktop init job state is missing.");
  await expect(service.finalizeCompletedInit(request)).rejects.toThrow("Desktop init job state is missing.");
});
