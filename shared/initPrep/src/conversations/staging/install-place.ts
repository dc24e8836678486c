import { posix } from "node:path";
import { readText } from "@orvane/forgebay-core/read-value";
import { INSTALL_TARGETS, type InstallTarget } from "../agent-thread-history.ts";

/** Where a file goes on the machine. */
export interface InstallPlace {
  installTarget: InstallTarget;
  installPath: string;
}

/** Refuses every place but one below a folder that takes conversations. */
export function readInstallPlace(value: { installTarget: unknown; installPath: unknown }): InstallPlace {
  return {
    installTarget: normalizeInstallTarget(value.installTarget),
    installPath: normalizeRelativeInstallPath(value.installPath),
  };
}

/** Whether a path with "/" between its parts starts in some folder, and names one that a file can have. */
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
  // What leads out is in front once the path is normalised.
  if (!isRelativePath(path) || normalized === "." || /^\.\.(?:\/|$)/.test(normalized)) {
    throw new Error(`Unsafe agent thread install path: ${value}`);
  }
  return normalized;
}
