import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join, relative, sep } from "node:path";
import { findEntry } from "./find-entry.ts";
import { isBehindLink } from "./is-behind-link.ts";

/** An entry of "packed-refs". After an annotated tag, the next line names its commit. */
const PACKED_REFERENCE = /^\w+ (.*)\n?(?:\^.*\n?)?/gm;

/** Deletes the references that `isKept` refuses, and their logs, which lead to the same commits. */
export function keepReferences(gitDirCopy: string, isKept: (name: string) => boolean): void {
  for (const root of [gitDirCopy, join(gitDirCopy, "logs")]) {
    const refs = join(root, "refs");
    // A link leads to files outside the copy, which mustn't be deleted, and don't travel.
    if (!findEntry(refs) || isBehindLink(gitDirCopy, relative(gitDirCopy, join(refs, "heads")))) continue;
    for (const entry of readdirSync(refs, { recursive: true, withFileTypes: true })) {
      const path = join(entry.parentPath, entry.name);
      if (!entry.isDirectory() && !isKept(relative(root, path).replaceAll(sep, "/"))) rmSync(path);
    }
  }
  const path = join(gitDirCopy, "packed-refs");
  if (!findEntry(path)?.isFile()) return;
  const names = readFileSync(path, "latin1");
  const kept = names.replace(PACKED_REFERENCE, (lines, name: string) => (isKept(name) ? lines : ""));
  if (kept !== names) writeFileSync(path, kept, "latin1");
}
