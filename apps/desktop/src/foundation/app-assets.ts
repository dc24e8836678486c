import { resolve } from "node:path";

export function resolveDesktopAppIconPath({ srcDir, isPackaged }: { srcDir: string; isPackaged: boolean }): string {
  return resolveAsset(srcDir, isPackaged ? "app-icon-rounded-1024.png" : "app-icon-dev-rounded-1024.png");
}

/** Null on macOS: the dock then keeps the bundle's icon, so that the icon doesn't change its size after launch. */
export function resolveDesktopDockIconPath({
  srcDir,
  isPackaged,
  platform,
}: {
  srcDir: string;
  isPackaged: boolean;
  platform: NodeJS.Platform;
}): string | null {
  return platform === "darwin" ? null : resolveDesktopAppIconPath({ srcDir, isPackaged });
}

export function resolveDesktopTrayIconPath({ srcDir }: { srcDir: string }): string {
  return resolveAsset(srcDir, "trayIconTemplate.png");
}

function resolveAsset(srcDir: string, file: string): string {
  return resolve(srcDir, "..", "assets", file);
}
