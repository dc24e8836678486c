import type { Upload } from "../service/src/model/model.ts";
import { createSampleModel } from "../service/src/model/sample-model.ts";
import { createStore } from "../service/src/model/store.ts";
import { createObjectStorage, type SignedPart } from "../service/src/storage/object-storage.ts";

/** For each size that this process is sent, it opens an upload in parts and answers with their addresses. */
const storage = await createObjectStorage({ key: "bench", store: createStore(createSampleModel()) });
let upload: Upload | undefined;
process.on("message", (sizeBytes: number) => {
  // Removes the last upload. Gigabytes that still wait to be written to disk would slow down the next one.
  if (upload) storage.remove(upload);
  const expiresAt = new Date(Date.now() + 3_600_000).toISOString();
  const object = { sessionId: "", ownerId: "", objectKey: "bench", sha256: "", contentType: "", bundle: null };
  upload = storage.open({ ...object, sizeBytes, expiresAt });
  const parts: SignedPart[] = storage.sign(upload, expiresAt);
  process.send?.(parts);
});
process.once("disconnect", () => void storage.close().finally(() => process.exit()));
