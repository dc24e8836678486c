import { realpathSync } from "node:fs";
import { relative } from "node:path";

/**
 * The AppImage that this client runs from. `APPIMAGE` alone doesn't tell: whatever an AppImage starts, an editor's terminal
 * say, finds that one's path in it.
 */
export function findOwnAppImage(env = process.env, resourcesPath = process.resourcesPath): string | null {
  if (!env.APPIMAGE || !env.APPDIR) return null;
  try {
    const way = relative(realpathSync(env.APPDIR), realpathSync(resourcesPath));
    return way.startsWith("..") ? null : env.APPIMAGE;
  } catch {
    // That AppImage has ended, and its folder with it.
    return null;
  }
}
