import { isTextList } from "@orvane/forgebay-core/read-value";
import { fieldOf } from "../bridge/contract/event-readers.ts";
import type { Platform } from "../platform/platform.ts";
import type { SessionSecurity } from "../security/session-security.ts";
import type { WindowAccess } from "../windows/window-access.ts";
import { LOG_TAG } from "./log-tag.ts";
import type { QuitSequence } from "./quit-sequence.ts";
import type { SystemEvents } from "./system-events.ts";

export interface AppLifecycleDeps extends Pick<WindowAccess, "getWindowRuntime"> {
  platform: Pick<Platform, "app">;
  quit: QuitSequence;
  sessionSecurity: SessionSecurity;
  stopFollowingSystem(): void;
  systemEvents: SystemEvents;
}

/** Connects the platform's events with the runtime, once everything that they need is built. */
export function followAppLifecycle(deps: AppLifecycleDeps): void {
  const { getWindowRuntime, quit, sessionSecurity, stopFollowingSystem, systemEvents } = deps;
  const { app } = deps.platform;
  const { platform } = process;

  app.on("window-all-closed", () => {
    console.info(LOG_TAG, "window-all-closed", { platform, ...quit.log.getQuitLogContext() });
    if (platform !== "darwin") quit.requestAppQuit({ source: "window-all-closed" });
  });
  app.on("before-quit", quit.handleBeforeQuit);
  app.on("will-quit", () => {
    stopFollowingSystem();
    quit.handleWillQuit();
  });
  app.on("quit", (_event, exitCode) => quit.handleQuit(exitCode));
  app.on("activate", systemEvents.handleActivate);
  app.on("browser-window-focus", () => getWindowRuntime().clearDesktopTerminalBellAttention());
  app.on("second-instance", (_event, argv, _folder, newcomer) => {
    // Prefers the new process's own copy: Electron's is reordered, which can separate an option from its value.
    systemEvents.handleSecondInstance(readArguments(newcomer) ?? argv);
  });
  app.on("session-created", sessionSecurity.configureDesktopSessionSecurity);
  app.on("web-contents-created", (_event, contents) => sessionSecurity.guardNewDesktopPage(contents));
}

/** The second instance's own copy of its arguments; null from a build that doesn't send them. */
function readArguments(newcomer: unknown): string[] | null {
  const argv = fieldOf(newcomer, "argv");
  return isTextList(argv) ? argv : null;
}
