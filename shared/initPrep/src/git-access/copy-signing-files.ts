import { constants } from "node:fs";
import { lstat, mkdir, open, readdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { CodedError } from "@orvane/forgebay-core/coded-error";
import { ensurePrivateFolder } from "@orvane/forgebay-core/private-file";

/** Copies one file of a key. The copy has the permissions of `mode` before it has any content. */
export async function copyFileStrict(source: string, target: string, mode: number): Promise<void> {
  if (!(await lookAt(source)).isFile()) throw new Error(`Selected Git signing source is not a file: ${source}`);
  await mkdir(dirname(target), { recursive: true, mode: 0o700 });
  // If the file has just become a link or a pipe, this neither follows the link nor waits for a writer.
  const flags = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;
  await using input = await open(source, flags).catch((error) => failAsMissing(source, error));
  await using output = await open(target, "wx", mode);
  // The umask may have removed permissions.
  await output.chmod(mode);
  await output.writeFile(await input.readFile());
}

/** Copies a GnuPG home without the files that running programs keep there, such as locks and sockets. */
export async function copyGpgHome(source: string, target: string): Promise<void> {
  const names = await readdir(source).catch((error) => failAsMissing(source, error));
  await ensurePrivateFolder(target);
  for (const name of names) {
    if (shouldExcludeGpgEntry(name)) continue;
    const path = join(source, name);
    const info = await lookAt(path);
    if (info.isDirectory()) await copyGpgHome(path, join(target, name));
    else if (info.isFile()) await copyFileStrict(path, join(target, name), 0o600);
  }
}

export function createSourceMissingError(path: string): CodedError {
  return new CodedError(`Selected Git signing source disappeared while packaging: ${path}`, "source_missing");
}

function shouldExcludeGpgEntry(name: string): boolean {
  return name === "random_seed" || /^(?:S\.gpg-agent|\.#)|\.(?:lock|tmp)$/.test(name);
}

function lookAt(path: string) {
  return lstat(path).catch((error) => failAsMissing(path, error));
}

function failAsMissing(path: string, error: NodeJS.ErrnoException): never {
  throw error.code === "ENOENT" ? createSourceMissingError(path) : error;
}
