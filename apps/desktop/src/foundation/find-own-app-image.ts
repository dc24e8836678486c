import { realpathSync } from "node:fs";
import { relative } from "node:path";

/**
 * The AppImage that this client runs from, if any. `APPIMAGE` and `APPDIR` may belong to another program, such as the
 * editor from whose terminal the client was started.
 */
export function findOwnAppImage(env = process.env, resourcesPath = process.resourcesPath): string | null {
  if (!env.APPIMAGE) return null;
  if (!env.APPDIR) return env.APPIMAGE;
  try {
    const way = relative(realpathSync(env.APPDIR), realpathSync(resourcesPath));
    return way.startsWith("..") ? null : env.APPIMAGE;
  } catch {
    // The AppImage that set `APPDIR` has ended, and the folder is gone. It isn't the one that this client runs from.
    return null;
  }
}
