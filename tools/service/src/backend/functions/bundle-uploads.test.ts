/*
 * Runs bundle uploads against a started service, from the upload session through sent parts and
 * the commit to the end of the job. Each test calls begin, which returns the signed parts, the
 * identifying arguments and the manifest that its later calls need. The tests share the service
 * variable, which the first test replaces with a second service on the same memory file, and
 * connect signs in to whichever service is current. Whatever is started or signed in along the way
 * registers its own cleanup in stops.
 */
import { createHash, randomUUID } from "node:crypto";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { DESKTOP_INIT_VIEWER_FUNCTIONS as functions } from "@orvane/forgebay-core/init-contract/viewer-functions";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type Service, startService } from "../../service.ts";
import type { SignedPart } from "../../storage/object-storage.ts";
import { type SignedInUser, signIn } from "../../testing.ts";

/**
 * At four bytes a part, these ten bytes make three parts: "0123", "4567" and "89".
 */
const BUNDLE = "0123456789";
const sha256 = (content: Buffer | string) => createHash("sha256").update(content).digest("hex");

let folder: string;
let service: Service;
/**
 * Cleanups in the order in which their resources were made. They run in reverse, so users sign off
 * before their service closes, and the folder goes last.
 */
const stops: (() => Promise<unknown>)[] = [];

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "uploads-"));
  stops.push(() => rm(folder, { recursive: true }));
  service = await start();
});
afterAll(async () => {
  for (const stop of stops.toReversed()) await stop();
});

/**
 * Each call uses the same memory file, which lets a second service pick up the jobs and uploads of
 * the first.
 */
async function start(): Promise<Service> {
  const started = await startService({ memoryFile: join(folder, "memory.json") });
  stops.push(started.close);
  // Small enough that BUNDLE goes up in parts, while the four-byte "0123" still goes in one piece.
  started.control.storage.partSizeBytes = 4;
  started.control.store.change((model) => {
    // Without a step time a job stays in the phase that a call has put it in, so tests can check
    // that phase. The last test sets a time to let its job run.
    model.initStepMs = null;
  });
  return started;
}

type Call = SignedInUser["call"];

/**
 * Reads the service variable when called, so a test that replaces the service has to connect
 * again.
 */
function connect(userId = "user_mira"): Call {
  const user = signIn(service, userId);
  stops.push(user.close);
  return user.call;
}

/** Starts a new project's job and the upload session for its bundle, and builds the manifest that the client sends. */
async function begin(call: Call, bundle = BUNDLE) {
  // The character count equals the byte count because the bundles here are plain ASCII.
  const sizeBytes = bundle.length;
  // The random fingerprint makes each call a new project, although the project id is the same
  // every time.
  const project = {
    ...{ alias: "shop", origin: null, normalizedOrigin: null, repoRoot: "/shop", repoFolderName: "shop" },
    ...{ projectFingerprint: randomUUID(), projectId: "project", forkStartupScript: "" },
    selectedAgents: { codex: true, claudeCode: true },
  };
  const { job } = await call(functions.startOrResumeJob, project);
  const { jobId, projectFingerprint, projectId } = job;
  // The compressed size has to equal the encrypted size, or the service refuses to open the
  // session.
  const summary = { uncompressedSizeBytes: 20, tarGzipSizeBytes: sizeBytes, categories: { repositories: 20 } };
  const jobArguments = { jobId, projectFingerprint, projectId };
  const session = await call(functions.createUploadSession, {
    ...jobArguments,
    encryptedSizeBytes: sizeBytes,
    ciphertextSha256: sha256(bundle),
    bundleSizeSummary: summary,
  });
  const { sessionId, uploadStrategy } = session;
  // Repeats what the session answered, because the commit compares the two. An upload in one piece
  // has no upload id, part size or parts, and the manifest then says null for them.
  const manifest = {
    version: 2,
    ...jobArguments,
    createdAt: new Date().toISOString(),
    compression: "tar_gzip",
    uncompressedSizeBytes: 20,
    encryptedSizeBytes: sizeBytes,
    categories: summary.categories,
    object: {
      kind: "s3",
      environment: session.environment,
      bucket: session.bucket,
      region: session.region,
      key: session.objectKey,
      sizeBytes,
      ciphertextSha256: sha256(bundle),
      contentType: "application/octet-stream",
      uploadSessionId: sessionId,
      multipartUploadId: uploadStrategy.uploadId ?? null,
      partSizeBytes: uploadStrategy.partSizeBytes ?? null,
      completedPartCount: uploadStrategy.parts?.length ?? null,
      expiresAt: session.expiresAt,
    },
    encryption: {
      algorithm: "aes-256-gcm",
      keyEnvelopeStatus: "not_requested",
      dataKeySha256: sha256("key"),
      ivBase64: Buffer.alloc(12).toString("base64"),
      authTagBase64: Buffer.alloc(16).toString("base64"),
      remotePublicKeyId: null,
      envelopeSha256: null,
    },
  };
  // What the multipart calls need to find the upload again: the job's three arguments, the session
  // id and the upload id.
  const multipart = { ...jobArguments, sessionId, uploadId: uploadStrategy.uploadId };
  return { session, parts: uploadStrategy.parts as SignedPart[], job: jobArguments, multipart, manifest };
}

type Upload = Awaited<ReturnType<typeof begin>>;

/**
 * Resolves for refusals too, since fetch doesn't reject on an HTTP error status. Tests compare the
 * status themselves.
 */
const put = (uploadUrl: string, body: string, headers = {}) => fetch(uploadUrl, { method: "PUT", body, headers });
/**
 * Cuts its bytes from BUNDLE, so it fits uploads begun with the default bundle. The end is
 * exclusive: part 2 runs from 4 to 8 and sends "4567".
 */
const putPart = ({ uploadUrl, startByte, endByteExclusive }: SignedPart) =>
  put(uploadUrl, BUNDLE.slice(startByte, endByteExclusive));
const putAll = ({ parts }: Upload) => Promise.all(parts.map(putPart));

/**
 * Completion takes the parts as storage lists them, so they are fetched first. On an upload that
 * is already complete, the listing itself is what throws.
 */
async function complete(call: Call, { multipart }: Upload): Promise<void> {
  const { parts } = await call(functions.listMultipartUploadedParts, multipart);
  await call(functions.completeMultipartUpload, { ...multipart, parts });
}

test("a bundle uploads in parts despite expired addresses and a killed service, and its job accepts it", async () => {
  let call = connect();
  const upload = await begin(call);
  const [first, second, third] = upload.parts;
  expect((await putPart(first!)).status).toBe(200);
  // Ends the addresses signed so far, which is why the second part gets 403 although nothing else
  // about it changed.
  service.control.storage.expireAddresses();
  expect((await putPart(second!)).status).toBe(403);

  // The earlier service isn't closed, as if it had been killed.
  service = await start();
  // The earlier call function is tied to the first service, so the test signs in to the new one.
  call = connect();
  // Asks out of order on purpose. The loop below goes by part number and doesn't rely on the order
  // of the answer.
  const wanted = { ...upload.multipart, partNumbers: [3, 2] };
  const refreshed = await call(functions.refreshMultipartUploadParts, wanted);
  for (const { partNumber, uploadUrl } of refreshed.parts) {
    // A refreshed part carries just its number and address, so the byte range comes from the part
    // that begin returned.
    expect((await putPart({ ...(partNumber === 2 ? second! : third!), uploadUrl })).status).toBe(200);
  }
  await complete(call, upload);
  await expect(complete(call, upload)).rejects.toThrow("This upload no longer exists.");
  const content = service.control.storage.read(upload.session.objectKey)!;
  expect((await buffer(content)).toString()).toBe(BUNDLE);

  // The first part was sent to the earlier service and the others to the new one, yet the job
  // accepts the joined bundle.
  const { job } = await call(functions.commitUpload, { ...upload.job, manifest: upload.manifest });
  expect(job).toMatchObject({ phase: "remote_provisioning", status: "remote_active", uploadManifest: upload.manifest });
});

const incomplete = "The upload is incomplete.";
const damaged = "What was uploaded is not what was announced.";
// A numeric refusal is the HTTP status that the attempt returns. A text is the message with which
// the attempt rejects.
test.each<[name: string, attempt: (call: Call, upload: Upload) => Promise<unknown>, refusal: number | string]>([
  ["a part of the wrong size", async (_, { parts }) => (await put(parts[0]!.uploadUrl, "012")).status, 400],
  [
    "a part sent to another part's address",
    async (_, { parts }) => (await put(parts[0]!.uploadUrl.replace("part=1", "part=2"), "0123")).status,
    403,
  ],
  [
    "to complete an upload without parts",
    (call, { multipart }) => call(functions.completeMultipartUpload, { ...multipart, parts: [] }),
    incomplete,
  ],
  [
    "to complete an upload with a part that was replaced since",
    async (call, upload) => {
      await putAll(upload);
      // Listed before the replacement, so this list still describes the old second part when it is
      // sent for completion.
      const { parts } = await call(functions.listMultipartUploadedParts, upload.multipart);
      // Four bytes, like the "4567" it replaces, so the size is right and just the content
      // differs.
      await put(upload.parts[1]!.uploadUrl, "4***");
      await call(functions.completeMultipartUpload, { ...upload.multipart, parts });
    },
    incomplete,
  ],
  [
    "content other than announced",
    async (call, upload) => {
      // Sends four, four and two asterisks. Each part has its proper size, so the mismatch shows
      // only when the whole is compared with the announced hash.
      await Promise.all(
        upload.parts.map(({ uploadUrl, startByte, endByteExclusive }) =>
          put(uploadUrl, "*".repeat(endByteExclusive - startByte)),
        ),
      );
      await complete(call, upload);
    },
    damaged,
  ],
  [
    "content that storage has damaged",
    async (call, upload) => {
      // The fault is on while the parts arrive and is lifted before completion, so the refusal
      // comes from what was stored in between.
      await service.control.storage.fail({ kind: "damage" });
      await putAll(upload);
      await service.control.storage.recover();
      await complete(call, upload);
    },
    damaged,
  ],
  ["another user", async (_, upload) => complete(connect("user_tomas"), upload), "This setup no longer exists."],
  [
    "another job's session",
    async (call, { multipart }) => {
      // Takes the session id of a second job and combines it with the first job's ids. Each value
      // exists, but no single upload has them all.
      const { sessionId } = (await begin(call)).multipart;
      await call(functions.listMultipartUploadedParts, { ...multipart, sessionId });
    },
    "This upload no longer exists.",
  ],
  [
    "a commit before the upload is complete",
    async (call, upload) => {
      // All the bytes have arrived, but the parts were never joined, and the commit depends on
      // that step.
      await putAll(upload);
      await call(functions.commitUpload, { ...upload.job, manifest: upload.manifest });
    },
    "The bundle has not been uploaded.",
  ],
  [
    "a manifest that contradicts the upload",
    async (call, upload) => {
      await putAll(upload);
      await complete(call, upload);
      // The upload has three parts. This is the one wrong field, so the error can name it exactly.
      const object = { ...upload.manifest.object, completedPartCount: 2 };
      await call(functions.commitUpload, { ...upload.job, manifest: { ...upload.manifest, object } });
    },
    'Argument "manifest.object.completedPartCount" is wrong.',
  ],
])("the service refuses %s", async (_name, attempt, refusal) => {
  const call = connect();
  // Not awaited here, because the outcome may be a rejection that the last line expects.
  const outcome = attempt(call, await begin(call));
  if (typeof refusal === "number") expect(await outcome).toBe(refusal);
  else await expect(outcome).rejects.toThrow(refusal);
});

test("a small bundle uploads in one piece, only with the announced headers and content", async () => {
  const call = connect();
  const { session, job, manifest } = await begin(call, "0123");
  const { uploadUrl, requiredHeaders } = session;
  // The address alone isn't enough: without the content type that the session demands, the service
  // answers 403.
  expect((await put(uploadUrl, "0123")).status).toBe(403);
  // Same length and right headers, so the content is all that can cause this refusal.
  expect((await put(uploadUrl, "012*", requiredHeaders)).status).toBe(400);
  // A client that missed the first response sends the bundle again.
  for (let i = 0; i < 2; i += 1) expect((await put(uploadUrl, "0123", requiredHeaders)).status).toBe(200);
  // No completion call comes before this one: a bundle sent in one piece is ready to commit once
  // its put succeeds.
  await call(functions.commitUpload, { ...job, manifest });
});

test("a committed job waits for its key, then runs to its end, and can be destroyed", async () => {
  const call = connect();
  const { session, job, manifest } = await begin(call, "0123");
  await put(session.uploadUrl, "0123", session.requiredHeaders);
  await call(functions.commitUpload, { ...job, manifest });
  const { store, storage } = service.control;
  // Looks the job up on each call, because its phase moves on while the service runs.
  const find = () => store.model.initJobs.find(({ jobId }) => jobId === job.jobId)!;
  // Gives jobs a step time of 1 ms and then polls until the job reaches the phase. The step time
  // stays set afterwards.
  const runTo = async (phase: string) => {
    store.change((model) => {
      model.initStepMs = 1;
    });
    await vi.waitFor(() => expect(find().phase).toBe(phase));
  };

  // The job goes no further than this phase without an envelope. By now it also has the public key
  // whose id the envelope must name.
  await runTo("awaiting_decrypt_key_envelope");
  // Base64 of the given number of bytes, each with the value 1. The lengths are what differs
  // between the fields below.
  const base64 = (count: number) => Buffer.alloc(count, 1).toString("base64");
  const payload = Buffer.from(
    JSON.stringify({
      version: 1,
      algorithm: "x25519-aes-256-gcm",
      ephemeralPublicKeyBase64: base64(32),
      saltBase64: base64(16),
      nonceBase64: base64(12),
      ciphertextBase64: base64(32),
      authTagBase64: base64(16),
    }),
  );
  // The hash covers the payload's bytes, not their base64 text.
  const envelope = {
    version: 2,
    jobId: job.jobId,
    remotePublicKeyId: find().remoteDecryptPublicKey!.id,
    algorithm: "x25519-aes-256-gcm",
    envelopeCiphertextBase64: payload.toString("base64"),
    envelopeSha256: sha256(payload),
    createdAt: new Date().toISOString(),
  };
  // Sends the valid envelope with single fields replaced. A refused envelope leaves the job
  // waiting, so the unchanged one still succeeds after two refusals.
  const send = (change: object) =>
    call(functions.commitDecryptKeyEnvelope, { ...job, envelope: { ...envelope, ...change } });
  // A well-formed hash, but not the payload's, so this checks the comparison and not the format.
  await expect(send({ envelopeSha256: sha256("") })).rejects.toThrow('"envelope.envelopeSha256" is wrong');
  await expect(send({ envelopeCiphertextBase64: base64(9) })).rejects.toThrow('"envelope.envelopeCiphertextBase64"');
  expect((await send({})).job).toMatchObject({
    phase: "downloading_bundle_to_box",
    uploadManifest: { encryption: { keyEnvelopeStatus: "envelope_committed" } },
  });

  await runTo("complete");
  expect(find()).toMatchObject({
    status: "complete",
    uploadManifest: { encryption: { keyEnvelopeStatus: "extracted" } },
  });
  // By the end of the job, its bundle is gone from storage.
  expect(storage.read(session.objectKey)).toBeNull();
  // The answer comes before the job has reached its destroyed phase, so the test waits for that
  // separately.
  expect(await call(functions.destroyStartOver, job)).toEqual({ destroyed: true });
  await runTo("destroyed");
});
