/*
 * Runs the file transfer functions against a started service, once for a small file sent in one
 * piece and once for a larger one sent in parts. Each case opens a session, tries to finish too
 * early, uploads over HTTP, and then finishes as a stranger and as the owner. The two signed-in
 * users and the service are shared by the cases and closed at the end.
 */
import { createHash } from "node:crypto";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Service, startService } from "../../service.ts";
import type { SignedPart, UploadedPart } from "../../storage/object-storage.ts";
import { type SignedInUser, signIn } from "../../testing.ts";

let service: Service;
let users: SignedInUser[] = [];

beforeAll(async () => {
  service = await startService();
  // With four bytes per part, "0123" still fits a single put, while the ten bytes of "0123456789"
  // need several parts.
  service.control.storage.partSizeBytes = 4;
  users = ["user_mira", "user_tomas"].map((id) => signIn(service, id));
});
afterAll(async () => {
  await Promise.all(users.map((user) => user.close()));
  await service?.close();
});

test.each([
  ["in one piece", "0123", "single_put"],
  ["in parts", "0123456789", "multipart"],
])("only its owner can complete a transfer %s, once all has arrived", async (_name, content, uploadStrategy) => {
  const [owner, stranger] = users.map(
    ({ call }) =>
      (name: string, args: object) =>
        call(`desktopObjectTransfersNode:${name}ForViewer`, args),
  );
  const session = await owner!("createUploadSession", {
    contentType: "text/plain",
    fileName: "notes.txt",
    purpose: "computer_file_get",
    sha256: createHash("sha256").update(content).digest("hex"),
    sizeBytes: content.length,
  });
  expect(session).toMatchObject({ sizeBytes: content.length, contentType: "text/plain", uploadStrategy });
  const finish = { transferId: session.transferId, uploadStrategy };
  // Nothing has been sent yet, so both strategies must refuse. The pattern allows two messages
  // because an empty part list is a wrong argument for a single put but an unfinished upload for
  // multipart.
  await expect(owner!("completeUpload", { ...finish, completedParts: [] })).rejects.toThrow(/incomplete|is wrong/);

  // Describes a single put as one part that covers the whole content, so that the loop below
  // serves both strategies. For multipart, singlePutUpload is null and spreading it adds nothing.
  const whole = { partNumber: 1, startByte: 0, endByteExclusive: content.length, ...session.singlePutUpload };
  const completedParts: UploadedPart[] = [];
  for (const part of (session.multipartUpload?.parts ?? [whole]) as SignedPart[]) {
    const { status, headers } = await fetch(part.uploadUrl, {
      method: "PUT",
      body: content.slice(part.startByte, part.endByteExclusive),
      headers: uploadStrategy === "single_put" ? { "content-type": session.contentType } : {},
    });
    expect(status).toBe(200);
    completedParts.push({ etag: headers.get("etag")!, partNumber: part.partNumber });
  }
  // For a single put this spreads false, which leaves completedParts out altogether.
  const result = { ...finish, ...(uploadStrategy === "multipart" && { completedParts }) };
  // The stranger goes first, while the upload is complete and waiting. The owner's success
  // afterwards shows that the refused call did not use it up.
  await expect(stranger!("completeUpload", result)).rejects.toThrow("This transfer no longer exists.");
  expect(await owner!("completeUpload", result)).toMatchObject({ status: "uploaded" });
});
