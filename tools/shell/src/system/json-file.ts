import { readFileSync, writeFileSync } from "node:fs";

export interface JsonFile<Content> {
  read(): Content;
  write(content: Content): void;
}

/** A file that keeps data between runs. Its path is looked up at each use: the client may move its data folder. */
export function createJsonFile<Content>(path: () => string, empty: Content): JsonFile<Content> {
  return {
    read() {
      try {
        return JSON.parse(readFileSync(path(), "utf8"));
      } catch {
        return empty;
      }
    },
    write: (content) => writeFileSync(path(), JSON.stringify(content), { mode: 0o600 }),
  };
}
