import { join } from "node:path";

export interface PortProbePlace {
  appDir: string;
  arch: string;
  isPackaged: boolean;
  platform: string;
  resourcesPath: string;
}

/** Where the build puts `port-probe`, and the client looks for it. */
export function resolveDesktopPortProbePath(place: PortProbePlace): string {
  const folder = place.isPackaged ? place.resourcesPath : join(place.appDir, "build");
  return join(folder, "port-probe", `${place.platform}-${place.arch}`, "port-probe");
}
