import { lstatSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { directorySize } from "@orvane/init-prep/bundle/directory-size";
import { isSafeRelativePath } from "@orvane/init-prep/project/copy-rules";

/** A folder of an unpacked bundle, in which everything is found by its manifests alone. */
export interface BundleFiles {
  /** Returns the path of a file or folder that a manifest names. Fails when it is missing or has another size. */
  take(path: string, sizeBytes?: number): string;
  takeManifest<Manifest>(path: string): Manifest;
  /** Fails if anything is left that no manifest names: it came by mistake, and may be secret. */
  assertAllTaken(): void;
}

export function readBundleFiles(root: string): BundleFiles {
  const taken = new Set<string>();
  return {
    take,
    takeManifest: (path) => JSON.parse(readFileSync(take(path), "utf8")),
    assertAllTaken() {
      const left = listLeft("");
      if (left.length > 0) throw new Error(`No manifest names what the bundle has at "${left.join('", "')}".`);
    },
  };

  function take(path: string, sizeBytes?: number): string {
    const place = join(root, path);
    if (!isSafeRelativePath(path) || !lstatSync(place, { throwIfNoEntry: false })) {
      throw new Error(`The bundle has no "${path}", which a manifest names.`);
    }
    const foundBytes = sizeBytes === undefined ? undefined : directorySize(place);
    if (foundBytes !== sizeBytes) {
      throw new Error(`"${path}" has ${foundBytes} bytes in the bundle, and ${sizeBytes} in its manifest.`);
    }
    taken.add(path);
    return place;
  }

  function listLeft(folder: string): string[] {
    return readdirSync(join(root, folder), { withFileTypes: true }).flatMap((entry) => {
      const path = folder + entry.name;
      if (taken.has(path)) return [];
      return entry.isDirectory() ? listLeft(`${path}/`) : path;
    });
  }
}
