import { randomUUID } from "node:crypto";
import { createWriteStream, rmSync } from "node:fs";
import { mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import type { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";

export interface GivenFiles {
  /** What their addresses begin with. Only pages at the client's line learn it. */
  readonly start: string;
  /** The name is one from an address. Gives the path at which the client's computer has the file from now on. */
  keep(name: string, content: Readable): Promise<string>;
  remove(): void;
}

/** Files from the computer of the person who looks, which may be another one than the client's. */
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
