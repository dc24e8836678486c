/*
 * Subscribes the main process to the platform's app and power events and hands them to the
 * services that react: quitting, system events, windows, user activity and page security. The
 * app's handlers are registered in one synchronous pass, while work that needs a ready app goes
 * through `whenReady`. What is started at ready is taken down again on `will-quit`, before the
 * quit sequence hears of that event.
 */
import { LOG_TAG } from "../foundation/log-tag.ts";
import type { PlatformApp } from "../platform/app.ts";
import type { PlatformPowerMonitor } from "../platform/system.ts";
import type { SessionSecurity } from "../security/session-security.ts";
import { fieldOf, isText } from "./bridge/contract/event-readers.ts";
import type { QuitSequence } from "./quit/quit-sequence.ts";
import type { SystemEvents } from "./system-events.ts";
import type { UserActivityRuntime } from "./user-activity.ts";
import type { WindowRuntime } from "./windows/window-runtime.ts";

export interface AppLifecycleDeps {
  app: PlatformApp;
  createFirstWindows(): void;
  endFailedStart(error: unknown): Promise<void>;
  getWindowRuntime(): WindowRuntime;
  powerMonitor: PlatformPowerMonitor;
  quit: QuitSequence;
  sessionSecurity: SessionSecurity;
  systemEvents: SystemEvents;
  userActivity: Pick<UserActivityRuntime, "start" | "stop">;
}

/** Connects the platform's events with the runtime, once everything that they need is built. */
export function followAppLifecycle(deps: AppLifecycleDeps): void {
  const { app, createFirstWindows, getWindowRuntime, powerMonitor, quit, sessionSecurity, systemEvents, userActivity } =
    deps;
  const { platform } = process;

  app.on("window-all-closed", () => {
    console.info(LOG_TAG, "window-all-closed", { platform, ...quit.log.getQuitLogContext() });
    // On macOS an application stays running without windows, so only the other platforms ask to
    // quit here.
    if (platform !== "darwin") quit.requestAppQuit({ source: "window-all-closed" });
  });
  app.on("before-quit", quit.handleBeforeQuit);
  // Registered before the call with `createFirstWindows` below, so that suspend, resume and
  // activity are followed by the time the first windows are made.
  whenReady(() => {
    powerMonitor.on("suspend", systemEvents.handleDesktopSystemSuspend);
    powerMonitor.on("resume", systemEvents.handleDesktopSystemResume);
    userActivity.start();
  });
  app.on("will-quit", () => {
    powerMonitor.removeListener("suspend", systemEvents.handleDesktopSystemSuspend);
    powerMonitor.removeListener("resume", systemEvents.handleDesktopSystemResume);
    userActivity.stop();
    quit.handleWillQuit();
  });
  app.on("quit", (_event, exitCode) => quit.handleQuit(exitCode));
  app.on("activate", systemEvents.handleActivate);
  app.on("browser-window-focus", () => getWindowRuntime().clearDesktopTerminalBellAttention());
  // The shell reorders the command line that it passes on, which can part an option from its value.
  app.on("second-instance", (_event, argv, _folder, newcomer) =>
    systemEvents.handleSecondInstance(readArguments(newcomer) ?? argv),
  );
  app.on("session-created", sessionSecurity.configureDesktopSessionSecurity);
  app.on("web-contents-created", (_event, contents) => sessionSecurity.guardNewDesktopPage(contents));
  whenReady(createFirstWindows);

  function whenReady(step: () => void): void {
    // The catch sits behind `then`, so it gets what a step throws as well as a failed ready
    // promise.
    app.whenReady().then(step).catch(deps.endFailedStart);
  }
}

/** The newcomer's own word on how it was started; null from a build that gives none. */
function readArguments(newcomer: unknown): string[] | null {
  const argv = fieldOf(newcomer, "argv");
  // An empty array passes `every` and counts as the newcomer's word; one item that isn't text, as
  // in ["app", 5], gives null, and the caller falls back to the platform's `argv`.
  return Array.isArray(argv) && argv.every(isText) ? argv : null;
}
