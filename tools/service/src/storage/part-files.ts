import { randomUUID } from "node:crypto";
import { chmodSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { Upload } from "../model/model.ts";

export interface PartFiles {
  add(upload: Upload): void;
  has(upload: Upload): boolean;
  remove(upload: Upload): Promise<void>;
  /** A new path for the content of a part while it arrives. */
  nameArrival(upload: Upload): string;
  /** Keeps the content at the path `arrival` as the part with this number, in place of an earlier one. */
  keep(upload: Upload, partNumber: number, arrival: string, checksum: string): void;
  /** The checksum of each part, in the order of their numbers. */
  list(upload: Upload): [partNumber: number, checksum: string][];
  find(upload: Upload, partNumber: number): string | undefined;
}

const WEEK_MS = 7 * 24 * 3_600_000;

/** The parts of uploads on disk: a folder for each upload, and the name of a file says which part it is. */
export function createPartFiles(folder: string): PartFiles {
  const known = new Map<string, Map<number, string>>();
  const folderOf = ({ uploadId }: Upload) => join(folder, uploadId);
  mkdirSync(folder, { recursive: true });
  // Only this user may read the uploads: the originals may be private.
  chmodSync(folder, 0o700);
  removeForgotten();

  return {
    add: (upload) => mkdirSync(folderOf(upload)),
    has: (upload) => existsSync(folderOf(upload)),
    async remove(upload) {
      known.delete(upload.uploadId);
      await rm(folderOf(upload), { recursive: true, force: true, maxRetries: 5 });
    },
    nameArrival: (upload) => join(folderOf(upload), `arriving-${randomUUID()}`),
    keep(upload, partNumber, arrival, checksum) {
      const earlier = find(upload, partNumber);
      if (earlier) rmSync(earlier, { force: true });
      read(upload).set(partNumber, checksum);
      renameSync(arrival, find(upload, partNumber)!);
    },
    list: (upload) => [...read(upload)].sort(([a], [b]) => a - b),
    find,
  };

  function find(upload: Upload, partNumber: number): string | undefined {
    const checksum = read(upload).get(partNumber);
    return checksum && join(folderOf(upload), `${partNumber}-${checksum}`);
  }

  function read(upload: Upload): Map<number, string> {
    let parts = known.get(upload.uploadId);
    if (!parts) {
      const names = readdirSync(folderOf(upload)).filter((name) => /^\d/.test(name));
      parts = new Map(names.map((name) => [Number.parseInt(name, 10), name.split("-")[1]!]));
      known.set(upload.uploadId, parts);
    }
    return parts;
  }

  /** Deletes uploads after a week: nobody comes back for them, and a few of them fill a disk. */
  function removeForgotten(): void {
    for (const name of readdirSync(folder)) {
      const path = join(folder, name);
      if (statSync(path).mtimeMs < Date.now() - WEEK_MS) rmSync(path, { recursive: true, force: true });
    }
  }
}
