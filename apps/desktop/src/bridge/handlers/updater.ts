/*
 * Answers a page's questions about updates and its request to install one, which quits the client
 * only if no local work is running and the updater agrees.
 */
import type { BridgeContext } from "../bridge-context.ts";
import { updaterChannels } from "../contract/updater.ts";
import { LOG_TAG } from "../log-tag.ts";

export function serveUpdater({ components, serve }: BridgeContext): void {
  const { lifecycle, localPrep, updater } = components;

  serve(updaterChannels, {
    getState: () => updater.getRendererDesktopUpdaterState(),
    checkNow: () => updater.checkNow(),
    quitAndInstallUpdate,
  });

  function quitAndInstallUpdate(): boolean {
    if (localPrep.hasActiveLocalWork()) {
      console.info(LOG_TAG, "deferred update install", { reason: "desktop-init-local-work-active" });
      return false;
    }
    // Asked second, so that running work leaves the updater untouched; without its consent the
    // client stays open.
    if (!updater.requestQuitAndInstall()) return false;
    lifecycle.requestAppQuit({ allowRelaunch: true, source: "desktop-updater-ipc" });
    return true;
  }
}
