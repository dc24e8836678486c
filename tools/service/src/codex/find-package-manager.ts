import { type FileLines, folderOf } from "./file-commands.ts";

export const LOCK_FILES: Readonly<Record<string, string>> = {
  "package-lock.json": "npm",
  "pnpm-lock.yaml": "pnpm",
  "yarn.lock": "yarn",
};

/** The command of a folder's package manager, by the package.json or lock file there or in a folder above. */
export function findPackageManager(folder: string, files: FileLines): string {
  const text = files.get(`${folder}package.json`)?.join("\n") ?? "";
  // Only takes the version, not the hash after it, as this becomes part of a command.
  const [, named, version] = /"packageManager": *"(npm|pnpm|yarn)@(\d[\w.-]*)/.exec(text) ?? [];
  const lockFile = Object.keys(LOCK_FILES).find((file) => files.has(folder + file));
  const name = named ?? (lockFile && LOCK_FILES[lockFile]);
  if (!name && folder) return findPackageManager(folderOf(folder.slice(0, -1)), files);
  if (!name || name === "npm") return "npm";
  const packageName = name === "yarn" && Number.parseInt(version ?? "1", 10) > 1 ? "@yarnpkg/cli-dist" : name;
  return `npx --yes ${packageName}${version ? `@${version}` : ""}`;
}
