import { realpathSync } from "node:fs";
import { relative } from "node:path";

/**
 * The AppImage that this client runs from. Whatever another AppImage starts, an editor's terminal say, finds that one's path in
 * `APPIMAGE`, and its files in `APPDIR`.
 */
export function findOwnAppImage(env = process.env, resourcesPath = process.resourcesPath): string | null {
  if (!env.APPIMAGE) return null;
  if (!env.APPDIR) return env.APPIMAGE;
  try {
    const way = relative(realpathSync(env.APPDIR), realpathSync(resourcesPath));
    return way.startsWith("..") ? null : env.APPIMAGE;
  } catch {
    // That AppImage has ended, and its folder with it.
    return null;
  }
}
