import { createSampleModel } from "../service/src/model/sample-model.ts";
import { createStore } from "../service/src/model/store.ts";
import { createObjectStorage, type SignedPart } from "../service/src/storage/object-storage.ts";

/** Answers each size that it is sent with the addresses of a new upload in parts. */
const storage = await createObjectStorage({ key: "bench", store: createStore(createSampleModel()) });
process.on("message", (sizeBytes: number) => {
  const expiresAt = new Date(Date.now() + 3_600_000).toISOString();
  const object = { sessionId: "", ownerId: "", objectKey: "bench", sha256: "", contentType: "", bundle: null };
  const parts: SignedPart[] = storage.sign(storage.open({ ...object, sizeBytes, expiresAt }), expiresAt);
  process.send?.(parts);
});
process.once("disconnect", () => void storage.close().finally(() => process.exit()));
