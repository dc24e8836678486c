import { posix } from "node:path";
import { readText } from "@orvane/forgebay-core/read-value";
import { INSTALL_TARGETS, type InstallTarget } from "../agent-thread-history.ts";

/** Where a file goes on the machine. */
export interface InstallPlace {
  installTarget: InstallTarget;
  installPath: string;
}

/** Throws unless the file goes below one of the `INSTALL_TARGETS`. */
export function readInstallPlace(value: { installTarget: unknown; installPath: unknown }): InstallPlace {
  return {
    installTarget: normalizeInstallTarget(value.installTarget),
    installPath: normalizeRelativeInstallPath(value.installPath),
  };
}

/** Whether a path with "/" between its names is relative, and valid for a file. */
export function isRelativePath(path: string): boolean {
  return path !== "" && !path.includes("\0") && !/^(?:[a-z]:)?\//i.test(path);
}

function normalizeInstallTarget(value: unknown): InstallTarget {
  const target = INSTALL_TARGETS.find((candidate) => candidate === readText(value));
  if (!target) throw new Error(`Unsupported agent thread install target: ${value}`);
  return target;
}

function normalizeRelativeInstallPath(value: unknown): string {
  const path = readText(value).replaceAll("\\", "/");
  const normalized = posix.normalize(path);
  // Once the path is normalised, a ".." that leads out of the folder can only stand at the start.
  if (!isRelativePath(path) || normalized === "." || /^\.\.(?:\/|$)/.test(normalized)) {
    throw new Error(`Unsafe agent thread install path: ${value}`);
  }
  return normalized;
}
