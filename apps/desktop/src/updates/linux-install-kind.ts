/*
 * Works out how a Linux client was installed and which shell command, if any, updates it. The kind
 * comes from the packaging flag, then the AppImage lookup, then the "package-type" file; the
 * command follows from the kind alone, except that rpm systems differ in their package manager.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { findOwnAppImage } from "../foundation/find-own-app-image.ts";

/** How the client came onto this computer, which decides who updates it. */
export type LinuxInstallKind = "appimage" | "deb" | "rpm" | "unpackaged";

export const DEB_SYSTEM_UPDATE_COMMAND = "sudo apt update && sudo apt install --only-upgrade orvane";
export const ZYPPER_SYSTEM_UPDATE_COMMAND = "sudo zypper refresh && sudo zypper update orvane";
export const DNF_SYSTEM_UPDATE_COMMAND = "sudo dnf upgrade --refresh orvane";

export function resolveLinuxInstallKind({
  env,
  isPackaged,
  resourcesPath,
}: {
  env: NodeJS.ProcessEnv;
  isPackaged: boolean;
  resourcesPath: string;
}): LinuxInstallKind {
  if (!isPackaged) return "unpackaged";
  // Comes before the file, so a client that is its own AppImage never has "package-type" read.
  if (findOwnAppImage(env, resourcesPath)) return "appimage";
  // Packages carry this file; an unpacked folder has none.
  const kindFile = join(resourcesPath, "package-type");
  if (!existsSync(kindFile)) return "unpackaged";
  const kind = readFileSync(kindFile, "utf8").trim();
  if (kind === "deb" || kind === "rpm") return kind;
  // Thrown to the code that creates the updater, so a new package type must be added here first.
  throw new Error(`Unexpected Linux package type: ${kind}`);
}

export function resolveSystemUpdateCommand(
  installKind: LinuxInstallKind,
  hasZypper = existsSync("/usr/bin/zypper"),
): string | null {
  if (installKind === "deb") return DEB_SYSTEM_UPDATE_COMMAND;
  if (installKind !== "rpm") return null;
  return hasZypper ? ZYPPER_SYSTEM_UPDATE_COMMAND : DNF_SYSTEM_UPDATE_COMMAND;
}
