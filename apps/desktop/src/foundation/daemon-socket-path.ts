import { statSync } from "node:fs";
import { join } from "node:path";
import { assertDesktopRuntimeProfile } from "./runtime-profile.ts";

export interface DaemonSocketPathOptions {
  runtimeProfile: unknown;
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  uid?: number;
}

/** The path of the `forgebayd` daemon's socket. The ports and the embedded IDE use the same folder. */
export function resolveDesktopDaemonSocketPath({
  runtimeProfile,
  env = isForeign(process.env.XDG_RUNTIME_DIR) ? {} : process.env,
  platform = process.platform,
  uid = process.getuid?.() ?? 0,
}: DaemonSocketPathOptions): string {
  const isDevelopment = assertDesktopRuntimeProfile(runtimeProfile) === "dev";
  const runtimeDir = platform === "linux" ? env.XDG_RUNTIME_DIR?.trim() : undefined;
  if (runtimeDir) return join(runtimeDir, isDevelopment ? "forgebay-dev" : "", "forgebayd.sock");
  return `/tmp/forgebay-${uid}${isDevelopment ? "-dev" : ""}/forgebayd.sock`;
}

/**
 * Whether the runtime folder belongs to another user: after `su`, `XDG_RUNTIME_DIR` still names the former user's
 * folder.
 */
function isForeign(runtimeDir = ""): boolean {
  try {
    return statSync(runtimeDir.trim()).uid !== process.getuid?.();
  } catch {
    return false;
  }
}
