/*
 * Joins the three steps: the frame's transformation calls `rewritePaths` with the local paths,
 * which reads the pictures one after another and then uploads them together. As nothing is sent
 * before the last one is read, a picture that can't be used leaves no batch on the machine.
 */
import { type LocalImage, readLocalImage } from "./read-local-image.ts";
import { type CodexLocalImageFrameResult, transformCodexLocalImageFrame } from "./transform-codex-local-image-frame.ts";
import { IMAGE_MAX_COUNT, type ImageUpload, uploadImages } from "./upload-images.ts";

export const IMAGE_MAX_TOTAL_BYTES = 50 * 1024 ** 2;

/** Uploads the local pictures that a frame of the CLI names, and puts their paths on the machine into the frame. */
export function transformDesktopCodexLocalImages({
  cwd,
  data,
  ...upload
}: Omit<ImageUpload, "images"> & { cwd: string; data: string }): Promise<CodexLocalImageFrameResult> {
  return transformCodexLocalImageFrame({ data, rewritePaths });

  async function rewritePaths(paths: string[]): Promise<string[]> {
    if (paths.length > IMAGE_MAX_COUNT) throw new Error("Codex Terminal supports up to 10 images per message.");
    const images: LocalImage[] = [];
    let totalBytes = 0;
    for (const [index, path] of paths.entries()) {
      const image = await readLocalImage({ cwd, index, path, signal: upload.signal });
      totalBytes += image.sizeBytes;
      // Checked after each picture, so that reading stops at the first one that exceeds the sum.
      if (totalBytes > IMAGE_MAX_TOTAL_BYTES) throw new Error("Those local images are larger than 50 MiB combined.");
      images.push(image);
    }
    return uploadImages({ ...upload, images });
  }
}
