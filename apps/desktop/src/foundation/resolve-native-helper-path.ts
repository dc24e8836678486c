import { join } from "node:path";

export interface NativeHelperPlace {
  appDir: string;
  arch: string;
  isPackaged: boolean;
  platform: string;
  resourcesPath: string;
}

/** Where the build puts one of the client's native programs, and the client looks for it. */
export function resolveNativeHelperPath(name: string, place: NativeHelperPlace): string {
  const folder = place.isPackaged ? place.resourcesPath : join(place.appDir, "build");
  return join(folder, name, `${place.platform}-${place.arch}`, name);
}
