import { randomUUID } from "node:crypto";
import { createWriteStream, rmSync } from "node:fs";
import { mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import type { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";

export interface GivenFiles {
  /** What the address of every upload begins with. Only connected pages learn it. */
  readonly start: string;
  /** Saves an upload under the URL-encoded name that ends its address, and returns the file's path. */
  keep(name: string, content: Readable): Promise<string>;
  remove(): void;
}

/** Files that people drop or paste into the live page. Their computer may not be the client's. */
export function createGivenFiles(): GivenFiles {
  const folders: string[] = [];
  return {
    start: `given-${randomUUID()}/`,
    async keep(name, content) {
      const folder = await mkdtemp(join(tmpdir(), "given-"));
      folders.push(folder);
      const path = join(folder, basename(decodeURIComponent(name)));
      await pipeline(content, createWriteStream(path));
      return path;
    },
    remove() {
      for (const folder of folders) rmSync(folder, { recursive: true, force: true });
    },
  };
}
