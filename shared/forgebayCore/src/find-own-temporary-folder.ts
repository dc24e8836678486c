import { statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { isOwnFolder, prepareOwnFolder } from "./own-folder.ts";
import { resolveForgebayDir } from "./state-directory.ts";

/** Where only this user can write, for what stays or has a name that others can foresee. */
export function findOwnTemporaryFolder(): string {
  const usual = tmpdir();
  // Windows gives each user a folder, and tells no rights.
  const isClosed = () => process.platform === "win32" || (statSync(usual).mode & 0o022) === 0;
  if (isOwnFolder(usual) && isClosed()) return usual;
  return prepareOwnFolder(process.getuid?.() === 0 ? "/var/lib/orvane-tmp" : join(resolveForgebayDir(), "tmp"));
}
