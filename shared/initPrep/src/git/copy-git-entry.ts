import { mkdirSync, readdirSync, readlinkSync, rmSync, symlinkSync } from "node:fs";
import { copyFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { throwIfStopped } from "@orvane/forgebay-core/stop-signal";
import { findEntry } from "./find-entry.ts";
import { isAppleDoubleSidecarFile } from "./is-apple-double-sidecar-file.ts";

/** Copies a file or folder of a git directory, without git's locks and samples of hooks. Links stay links. */
export async function copyGitEntry(source: string, copy: string, isHook = basename(copy) === "hooks"): Promise<void> {
  throwIfStopped();
  const type = findEntry(source);
  // Git may have deleted the entry since it was listed, as it does with the logs of branches.
  if (!type) return;
  // Removes a symlink that an earlier copy may have left there: this copy would be written to its target.
  if (!findEntry(copy)?.isDirectory()) rmSync(copy, { force: true });
  if (type.isSymbolicLink()) return symlinkSync(readlinkSync(source), copy);
  if (type.isDirectory()) {
    mkdirSync(copy, { recursive: true, mode: 0o700 });
    for (const name of readdirSync(source)) await copyGitEntry(join(source, name), join(copy, name), isHook);
  }
  // Git's file system monitor leaves sockets, which can't be copied.
  if (!type.isFile() || source.endsWith(isHook ? ".sample" : ".lock")) return;
  if (!(await isAppleDoubleSidecarFile(source))) await copyFile(source, copy);
}
