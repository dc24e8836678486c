/*
 * Runs a desktop client's bundle uploads against a practice service in the same process, breaks
 * them in various ways, and checks that the machine still ends up with the original files. A test
 * starts with begin(), which prepares a project and its client, and mostly ends with
 * openOnMachine(), which plays the machine's side: it offers a public key, gets the wrapped data
 * key back and unpacks what storage holds. The service is shared by all tests, so its events,
 * jobs, uploads and faults are reset around each one.
 */
import { spawn } from "node:child_process";
import { generateKeyPairSync, randomBytes } from "node:crypto";
import { once } from "node:events";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { inspect } from "node:util";
import { DESKTOP_INIT_VIEWER_FUNCTIONS as functions } from "@orvane/forgebay-core/init-contract/viewer-functions";
import type { UploadState } from "@orvane/init-prep/state/upload-progress";
import { createPreparedProject, type PreparedProject } from "@orvane/init-prep/testing/create-prepared-project";
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { openBundle } from "../../../../tools/service/src/practice-machine/open-bundle.ts";
import { type Service, startService } from "../../../../tools/service/src/service.ts";
import { createTestClient, type TestClientOptions, testAccountScope } from "./testing.ts";

/**
 * Small parts let a bundle of about a megabyte already need several of them.
 */
const PART_BYTES = 256 * 1024;
const READABLE = "nobody else may read this ";

let service: Service;
beforeAll(async () => {
  service = await startService();
  service.control.storage.partSizeBytes = PART_BYTES;
});
afterAll(() => service.close());

/**
 * Holds the arguments of the silenced console calls, so that a test can search them for secrets.
 */
const logs: unknown[] = [];
beforeEach(() => {
  for (const level of ["info", "warn", "error"] as const) {
    vi.spyOn(console, level).mockImplementation((...line) => void logs.push(line));
  }
  service.control.events.clear();
  service.control.store.change((model) => {
    // The tests take the first job and count uploads, so leftovers of an earlier test would
    // mislead them.
    Object.assign(model, { initJobs: [], initStepMs: null, uploads: [] });
  });
  // Vitest runs a function returned from beforeEach after the test, so a fault in storage doesn't
  // outlive a test that failed halfway.
  return async () => {
    vi.restoreAllMocks();
    await service.control.storage.recover();
  };
});

/** A project with a prepared bundle, and a client that doesn't wait between attempts. */
function begin({ sizeBytes = 5 * PART_BYTES, ...options }: Partial<TestClientOptions> & { sizeBytes?: number } = {}) {
  // Each random byte becomes two hex digits, so 1,310,720 for sizeBytes gives 655,360 random bytes
  // and a text of 1,310,720 characters. Random content can't be compressed below the size of those
  // bytes, so the bundle still spans several parts.
  const files = { "deep/text": READABLE.repeat(100), packed: randomBytes(sizeBytes / 2).toString("hex") };
  const project = createPreparedProject({ accountScope: testAccountScope, files });
  // Kept apart from uploadTiming because a test passes it to another process as JSON, which would
  // drop the wait function.
  const access: TestClientOptions = {
    backend: service.addresses.backend,
    environment: service.environment,
    homeDir: project.homeDir,
    token: service.control.sessions.start("user_mira").token,
  };
  const uploadTiming = { connectTimeoutMs: 20_000, idleTimeoutMs: 20_000, wait: async () => {} };
  // The options come last, so a test can replace any setting of this client. They don't change
  // access.
  const client = createTestClient({ ...access, uploadTiming, ...options });
  // Registers with the running test, so begin() must be called inside one.
  onTestFinished(client.close);
  return { access, client, files, project, request: { repo: project.repo, selectedAgents: { codex: true } } };
}

/** Acts as the machine until the bundle is unpacked. Returns the folder. */
async function openOnMachine({ client, project, request }: ReturnType<typeof begin>): Promise<string> {
  const { storage, store } = service.control;
  // The same job object is read again after the client's call, when it holds the envelope and the
  // manifest.
  const job = store.model.initJobs[0]!;
  const { privateKey, publicKey } = generateKeyPairSync("x25519");
  // The DER form of an X25519 public key is 44 bytes: a fixed prefix of 12, then the 32 bytes of
  // the raw key.
  const rawKey = publicKey.export({ format: "der", type: "spki" }).subarray(-32);
  store.change(() => {
    job.phase = "awaiting_decrypt_key_envelope";
    job.remoteDecryptPublicKey = { id: "key-1", publicKeyBase64: rawKey.toString("base64") };
  });
  const { remoteDecryptPublicKey: remotePublicKey } = job;
  expect(await client.sendDecryptKeyEnvelope({ ...request, remotePublicKey })).toMatchObject({
    phase: "downloading_bundle_to_box",
    upload: { status: "key_envelope_sent" },
  });
  const { keyEnvelope, uploadManifest: manifest } = job;
  // After a recovery there may be more than one upload, and only a complete one has content to
  // open.
  const { objectKey } = store.model.uploads.find(({ isComplete }) => isComplete)!;
  const folder = join(project.root, "machine");
  await openBundle({ content: storage.read(objectKey)!, folder, keyEnvelope, manifest, privateKey });
  return folder;
}

test.each([
  ["in parts", 5 * PART_BYTES],
  ["in one piece", PART_BYTES / 4],
])("uploads a bundle %s, and only its machine can read it", async (_name, sizeBytes) => {
  const start = begin({ sizeBytes });
  const { client, files, project, request } = start;
  expect(await client.uploadPreparedBundle(request)).toMatchObject({ phase: "remote_provisioning", latestError: null });
  const { objectKey } = service.control.store.model.uploads[0]!;
  // Looks for both a path and a text in the stored bytes, since file names must stay unreadable
  // too.
  const stored = await buffer(service.control.storage.read(objectKey)!);
  expect(stored.includes("deep") || stored.includes(READABLE)).toBe(false);

  // The page may repeat the request before it gets the first response, and a newer service may report a phase that is
  // unknown here.
  service.control.store.change(({ initJobs }) => {
    initJobs[0]!.phase = "brand_new";
  });
  expect(await client.uploadPreparedBundle(request)).toMatchObject({
    currentMessage: "Remote provisioning has already started.",
    phase: "remote_provisioning",
  });
  // The repeated request was answered without a second upload.
  expect(service.control.store.model.uploads.length).toBe(1);

  const folder = await openOnMachine(start);
  for (const [path, text] of Object.entries(files)) expect(readFileSync(join(folder, path), "utf8")).toBe(text);
  const { dataKeyBase64 } = JSON.parse(readFileSync(join(project.stateDir, "pending-bundle-data-key.json"), "utf8"));
  // By default, inspect stops at a depth of 2 and cuts strings after 10,000 characters, which
  // could hide a secret from the two checks below.
  const told = inspect([logs, project.readState()], { depth: 20, maxStringLength: null });
  expect(told).not.toMatch(/signature=/);
  expect(told).not.toContain(dataKeyBase64);
});

const waitForCall = (name: string) => service.control.events.waitFor("backend-call", (call) => call.name === name);
const listCalls = (name: string) =>
  service.control.events.events.filter((event) => event.kind === "backend-call" && event.name === name);

// Unlike test.each, test.for passes the row as one argument and the test's context as the second,
// which provides the signal.
test.for<[name: string, reached: (project: PreparedProject) => Promise<unknown>]>([
  ["it packs", ({ stateDir }) => vi.waitFor(() => expect(existsSync(join(stateDir, "bundle"))).toBe(true))],
  ["parts are on their way", () => service.control.events.waitFor("stored-part")],
  ["storage puts the parts together", () => waitForCall(functions.completeMultipartUpload)],
  ["the service takes the bundle over", () => waitForCall(functions.commitUpload)],
])("the next client continues the upload of one that was killed while %s", async ([, reached], { signal }) => {
  const start = begin({ sizeBytes: 20 * PART_BYTES });
  const { access, client, files, project, request } = start;
  // An evaluated script has no folder of its own to resolve a relative path from, so the import
  // needs the full URL.
  const script = `
    import { createTestClient } from "${import.meta.resolve("./testing.ts")}";
    console.info = () => {};
    await createTestClient(${JSON.stringify(access)}).uploadPreparedBundle(${JSON.stringify(request)});`;
  // The child can't outlive the test: leaving the scope kills it, and so does the signal when the
  // test is aborted.
  using killed = spawn(process.execPath, ["--no-warnings", "--input-type=module", "--eval", script], {
    stdio: ["ignore", "ignore", "inherit"],
    signal,
    killSignal: "SIGKILL",
  });
  // Listens before the kill, so that the exit can't be missed. The next client starts only after
  // it, since both work on the same project folder.
  const exited = once(killed, "exit");
  await reached(project);
  killed.kill("SIGKILL");
  await exited;

  expect(await client.uploadPreparedBundle(request)).toMatchObject({ latestError: null, phase: "remote_provisioning" });
  const { events, store } = service.control;
  // Parts that were just arriving may be sent again.
  const parts = events.events.flatMap((event) => (event.kind === "stored-part" ? event.partNumber : []));
  // Counts repeats: parts 1, 2, 3, 3, 4 would give 5 - 4 = 1.
  expect(parts.length - new Set(parts).size).toBeLessThanOrEqual(3);
  // A client that had started over would have left a second upload here.
  expect(store.model.uploads.length).toBe(1);
  const folder = await openOnMachine(start);
  expect(readFileSync(join(folder, "packed"), "utf8")).toBe(files.packed);
});

const forgetUpload = () => service.control.store.change((model) => void model.uploads.pop());

// A failure of null means that the first attempt must succeed by itself. Otherwise it must fail
// with that text, and a second attempt must succeed. The last column tells whether a new upload
// session is expected.
test.each<
  [name: string, when: UploadState["status"], spoil: () => unknown, failure: string | null, resentParts: boolean]
>([
  ["addresses that expire on the way", "uploading", () => service.control.storage.expireAddresses(), null, false],
  ["storage that forgets the upload", "uploading", forgetUpload, "status 404 (Not Found)", true],
  ["storage that loses the whole bundle", "uploaded", forgetUpload, "The bundle has not been uploaded.", true],
  [
    "storage that keeps something else",
    "uploading",
    () => service.control.storage.fail({ kind: "damage" }),
    "What was uploaded is not what was announced.",
    true,
  ],
  [
    "a service that refuses by accident",
    "uploading",
    () => service.control.backend.failFunction(functions.completeMultipartUpload, { kind: "error", message: "Oops" }),
    "Oops",
    false,
  ],
])("an upload recovers from %s", async (_name, when, spoil, failure, isSentAnew) => {
  const { storage, backend } = service.control;
  let isSpoilt = false;
  const start = begin({
    onEvent({ upload }) {
      // Events keep coming after the fault, also during the second attempt, which must not be
      // spoilt again.
      if (isSpoilt || (upload as UploadState).status !== when) return;
      isSpoilt = true;
      void spoil();
    },
  });
  const { client, files, request } = start;
  let snapshot = await client.uploadPreparedBundle(request);
  if (failure) {
    expect(snapshot).toMatchObject({
      latestError: { message: expect.stringContaining(failure), retryable: true },
      phase: "failed_recoverable",
    });
    // Undoes both kinds of fault, whichever the row has caused.
    await storage.recover();
    backend.failFunction(functions.completeMultipartUpload, null);
    snapshot = await client.uploadPreparedBundle(request);
  }
  expect(snapshot).toMatchObject({ latestError: null, phase: "remote_provisioning" });
  // Counts the sessions of both attempts together: 1 means that the first upload was continued, 2
  // that a new one replaced it.
  expect(listCalls(functions.createUploadSession).length).toBe(isSentAnew ? 2 : 1);
  const folder = await openOnMachine(start);
  expect(readFileSync(join(folder, "packed"), "utf8")).toBe(files.packed);
});

test("an upload is never continued with another file", async () => {
  const start = begin();
  const { client, files, project, request } = start;
  // Makes the first attempt fail after the bundle was encrypted, so that its file can be swapped
  // before the second.
  await service.control.storage.fail({ kind: "answer", status: 400 });
  expect(await client.uploadPreparedBundle(request)).toMatchObject({ phase: "failed_recoverable" });
  await service.control.storage.recover();
  const { encryptedPath, encryptedSizeBytes } = project.readState().bundle!;
  // The size stays the same, so it can't give the change away. Random bytes can't be unpacked, so
  // the comparison at the end holds only if they weren't what was uploaded.
  writeFileSync(encryptedPath!, randomBytes(encryptedSizeBytes!));

  expect(await client.uploadPreparedBundle(request)).toMatchObject({ phase: "remote_provisioning" });
  const folder = await openOnMachine(start);
  expect(readFileSync(join(folder, "packed"), "utf8")).toBe(files.packed);
});

test("a bundle can't be changed during its upload, and giving the project up ends the upload", async () => {
  const { client, project, request } = begin();
  // Keeps the upload running for as long as the test needs it.
  await service.control.storage.fail({ kind: "hang" });
  const uploading = client.uploadPreparedBundle(request);
  // Giving the project up rejects this promise, perhaps before the test awaits it below. Without a
  // handler, Node.js would report an unhandled rejection. The later check still sees the error.
  uploading.catch(() => {});
  await vi.waitFor(() => expect(project.readState().upload.status).toBe("uploading"));
  const before = project.readState();
  for (const change of [
    () => client.setCopyLocalChanges({ ...request, copyLocalChanges: false }),
    () => client.setAgentThreadImportSelection({ ...request, selection: {} }),
    () => client.resetForBundleRebuild(request),
    () => client.uploadPreparedBundle(request),
  ]) {
    await expect(change()).rejects.toThrow("Desktop setup is already running for this project.");
  }
  // The refused calls must not leave half a change behind either.
  expect(project.readState()).toEqual(before);

  // Not awaited yet, since the test has to look at the uploads and then let the job go on.
  const destroying = client.destroyLocalState(request);
  // The uploaded parts are removed before the job has ended.
  await vi.waitFor(() => expect(service.control.store.model.uploads).toEqual([]));
  service.control.store.change((model) => {
    // Replaces the null from beforeEach only now. Set earlier, the job might end first, and the
    // empty list would no longer prove the order.
    model.initStepMs = 1;
  });
  expect(await destroying).toMatchObject({ phase: "destroyed" });
  await expect(uploading).rejects.toThrow("Desktop setup state was destroyed.");
  expect(existsSync(project.stateDir)).toBe(false);
});
