import { buildSettings } from "../build-settings.ts";
import { isBoundedText } from "./encoding.ts";
import { GLIMMET_DAEMON_SESSION_PORT, MANAGED_DAEMON_CONTROL_PORT } from "./well-known-ports.ts";

/** Longest id of a machine, whether the service or the compute provider gave it. */
export const MANAGED_DAEMON_CONTROL_AUTH_MAX_IDENTITY_LENGTH = 256;
const MAX_PATH_LENGTH = 2048;

/** One of a machine daemon's listeners: "session" is the session daemon, "exec" the control listener. */
export type ManagedDaemonAudience = "session" | "exec";

/** The WebSocket address of a machine's listener. The compute provider has a host name for each port. */
export function buildManagedDaemonDirectWebSocketUrl(listener: {
  audience: ManagedDaemonAudience;
  provider: string;
  providerInstanceId: string;
  pathname?: string;
}): string {
  const { audience, provider, providerInstanceId, pathname = "" } = listener;
  if (provider !== "e2b") {
    throw new Error("Unsupported managed daemon provider.");
  }
  if (
    !isBoundedText(providerInstanceId, MANAGED_DAEMON_CONTROL_AUTH_MAX_IDENTITY_LENGTH) ||
    !/^[A-Za-z0-9-]+$/.test(providerInstanceId)
  ) {
    throw new Error("Managed daemon provider instance ID is invalid.");
  }
  if (pathname.length > MAX_PATH_LENGTH || !/^(\/[^#\\\n\r]*)?$/.test(pathname)) {
    throw new Error("Managed daemon WebSocket path is invalid.");
  }
  const port = audience === "session" ? GLIMMET_DAEMON_SESSION_PORT : MANAGED_DAEMON_CONTROL_PORT;
  return `wss://${port}-${providerInstanceId}.${buildSettings.portHostDomain}${pathname}`;
}
