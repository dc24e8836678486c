import { join } from "node:path";
import type { PortProbePlace } from "../ports/claims/resolve-desktop-port-probe-path.ts";

/** Where the build puts `pty-bridge`, and the client looks for it. */
export function resolveDesktopPtyBridgePath(place: PortProbePlace): string {
  const folder = place.isPackaged ? place.resourcesPath : join(place.appDir, "build");
  return join(folder, "pty-bridge", `${place.platform}-${place.arch}`, "pty-bridge");
}
