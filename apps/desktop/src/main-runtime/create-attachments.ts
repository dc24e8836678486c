import { tmpdir } from "node:os";
import { describeError } from "@orvane/forgebay-core/describe-error";
import { createDesktopAttachmentManager } from "../attachments/create-desktop-attachment-manager.ts";
import { removeStaleDesktopAttachmentTempRoots } from "../attachments/temp-roots.ts";
import type { PickFiles } from "../foundation/create-file-picker.ts";
import type { Platform } from "../platform/platform.ts";
import type { RuntimePart } from "./runtime-parts.ts";

export interface AttachmentsDeps {
  pickFiles: PickFiles;
  platform: Pick<Platform, "nativeImage">;
}

/** The files that users give to their agents from this computer. */
export function createAttachments({ pickFiles, platform }: AttachmentsDeps) {
  const attachments = createDesktopAttachmentManager({ images: platform.nativeImage, pickFiles });
  removeStaleDesktopAttachmentTempRoots(tmpdir()).catch((error: unknown) =>
    console.warn("[desktop-attachments]", "temp cleanup failed", { error: describeError(error) }),
  );
  return { part: { bridge: { attachments } } satisfies RuntimePart };
}
