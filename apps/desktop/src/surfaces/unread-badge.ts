import type { PlatformApp } from "../platform/app.ts";

export interface UnreadBadgeDeps {
  app: Pick<PlatformApp, "setBadgeCount">;
  isUnreadBadgeEnabled(): boolean;
  platform: NodeJS.Platform;
}

/** The number of unread threads on the dock icon. Only macOS shows one. */
export function createUnreadBadge({ app, isUnreadBadgeEnabled, platform }: UnreadBadgeDeps) {
  let count = 0;
  return { applyDesktopUnreadThreadBadge, setDesktopUnreadThreadCount };

  function applyDesktopUnreadThreadBadge(): void {
    app.setBadgeCount(platform === "darwin" && isUnreadBadgeEnabled() ? count : 0);
  }

  function setDesktopUnreadThreadCount(next: number): void {
    count = next;
    applyDesktopUnreadThreadBadge();
  }
}
