import { createHash } from "node:crypto";
import { rm } from "node:fs/promises";
import { DESKTOP_INIT_CONTRACT_VERSION } from "@orvane/forgebay-core/init-contract/contract-version";
import {
  type DesktopInitProject,
  resolveDesktopInitPendingDataKeyPath,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { writeJsonFile } from "@orvane/forgebay-core/private-file";
import { readStoredRecord } from "@orvane/forgebay-core/read-json-record";
import { readText } from "@orvane/forgebay-core/read-value";
import { removeTemporaries } from "@orvane/forgebay-core/replace-file";
import type { DesktopInitUploadManifest } from "../state/upload-manifest.ts";

/** Keeps the key of an uploaded bundle until its machine has it. Nothing else can open the bundle. */
export async function writePendingDataKey(
  project: DesktopInitProject,
  { dataKey, manifest }: { dataKey: Buffer; manifest: DesktopInitUploadManifest },
): Promise<void> {
  await writeJsonFile(resolveDesktopInitPendingDataKeyPath(project), {
    version: DESKTOP_INIT_CONTRACT_VERSION,
    jobId: manifest.jobId,
    projectId: manifest.projectId,
    projectFingerprint: manifest.projectFingerprint,
    dataKeyBase64: dataKey.toString("base64"),
    dataKeySha256: manifest.encryption.dataKeySha256,
    createdAt: new Date().toISOString(),
  });
}

/** Throws if the stored key doesn't fit the manifest: another computer may have sent another bundle meanwhile. */
export async function readPendingDataKey(
  project: DesktopInitProject,
  manifest: DesktopInitUploadManifest | null,
): Promise<Buffer> {
  const stored = await readStoredRecord(resolveDesktopInitPendingDataKeyPath(project));
  const dataKey = Buffer.from(readText(stored?.dataKeyBase64), "base64");
  const digest = createHash("sha256").update(dataKey).digest("hex");
  if (dataKey.length !== 32 || digest !== (manifest?.encryption?.dataKeySha256 ?? digest)) {
    throw new Error("Pending desktop init data key is missing. Destroy and start over.");
  }
  return dataKey;
}

/** Also removes temporary files, which a run leaves if it is killed while it writes the key. */
export async function removePendingDataKey(project: DesktopInitProject): Promise<void> {
  const path = resolveDesktopInitPendingDataKeyPath(project);
  await Promise.all([rm(path, { force: true }), removeTemporaries(path)]);
}
