import type { EventEmitter } from "node:events";
import { createCancellableEvent } from "../cancellable-event.ts";

export interface Lifecycle {
  quit(): void;
  exit(exitCode?: number): void;
  /** Call it when the last window has closed. */
  windowAllClosed(): void;
}

export interface LifecycleDeps {
  events: EventEmitter;
  windows: { closeAll(): Promise<boolean>; destroyAll(): void };
  isReady(): boolean;
  /** Ends everything the run has started, then the process. */
  endProcess(exitCode: number): Promise<void>;
}

/**
 * Electron's order: before-quit, every window closes, will-quit, quit, end. A window that refuses to close cancels the
 * quit; when it goes later, that counts as closing the last window by hand.
 */
export function createLifecycle({ events, windows, isReady, endProcess }: LifecycleDeps): Lifecycle {
  let phase: "running" | "closing-windows" | "ending" = "running";
  let askedAgain = false;
  let sawLastWindow = false;
  return { quit, exit, windowAllClosed };

  function quit(): void {
    if (phase === "closing-windows") askedAgain = true;
    if (phase !== "running") return;
    phase = "closing-windows";
    const mayClose = !refused("before-quit");
    if (phase !== "closing-windows") return;
    if (!mayClose) {
      phase = "running";
      return;
    }
    askedAgain = false;
    sawLastWindow = false;
    void windows.closeAll().then(afterClosing);
  }

  function afterClosing(closed: boolean): void {
    const mayEnd = closed && !refused("will-quit");
    if (phase !== "closing-windows") return;
    if (mayEnd) {
      end(0);
      return;
    }
    phase = "running";
    // While the windows were closing, the client may have asked to quit again, or its last window may have closed.
    if (askedAgain) quit();
    else if (!closed && sawLastWindow) windowAllClosed();
  }

  function exit(exitCode = 0): void {
    // While the main script still runs, ends the process at once, so that nothing else in it runs.
    if (!isReady()) process.exit(exitCode);
    if (phase !== "ending") end(exitCode);
  }

  function end(exitCode: number): void {
    phase = "ending";
    windows.destroyAll();
    try {
      events.emit("quit", createCancellableEvent(), exitCode);
    } finally {
      void endProcess(exitCode);
    }
  }

  function windowAllClosed(): void {
    if (phase === "closing-windows") sawLastWindow = true;
    if (phase !== "running") return;
    if (!events.emit("window-all-closed")) quit();
  }

  function refused(name: "before-quit" | "will-quit"): boolean {
    const event = createCancellableEvent();
    events.emit(name, event);
    return event.defaultPrevented;
  }
}
