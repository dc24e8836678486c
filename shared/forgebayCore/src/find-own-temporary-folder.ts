import { statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { isOwnFolder, prepareOwnFolder } from "./own-folder.ts";
import { resolveForgebayDir } from "./state-directory.ts";

/** A folder where only this user can write, for temporary files that stay or whose names others can guess. */
export function findOwnTemporaryFolder(): string {
  const usual = tmpdir();
  // On Windows, each user has their own temporary folder, and `mode` doesn't show permissions.
  const isClosed = () => process.platform === "win32" || (statSync(usual).mode & 0o022) === 0;
  if (isOwnFolder(usual) && isClosed()) return usual;
  return prepareOwnFolder(process.getuid?.() === 0 ? "/var/lib/orvane-tmp" : join(resolveForgebayDir(), "tmp"));
}
