/*
 * Feeds a subscriber a series of states and checks which of them reach the page and which open a
 * notice. The app's readiness and the main window are plain fields that the test changes between
 * the calls.
 */
import { expect, test, vi } from "vitest";
import { UNAVAILABLE_UPDATER_STATE } from "./desktop-updater.ts";
import { createUpdaterStateSubscriber } from "./updater-state-subscriber.ts";

test("each finished check with a message opens one notice, once the app is ready", () => {
  vi.spyOn(console, "info").mockReturnValue();
  const window = { id: 1, isDestroyed: () => false };
  const state = { isReady: false, window: null as typeof window | null };
  const showMessageBox = vi.fn().mockResolvedValue({});
  const broadcastDesktopUpdaterState = vi.fn();
  const publish = createUpdaterStateSubscriber({
    app: { isReady: () => state.isReady },
    broadcastDesktopUpdaterState,
    dialog: { showMessageBox },
    getMainWindow: () => state.window,
    rebuildApplicationMenu: vi.fn(),
  });
  const idle = { ...UNAVAILABLE_UPDATER_STATE, phase: "idle", message: "Up to date." } as const;

  publish({ ...idle, checkedAtMs: 1 });
  expect(broadcastDesktopUpdaterState).not.toHaveBeenCalled();
  state.isReady = true;
  publish(idle);
  // An error or a missing message opens no notice, even with the time of a finished check.
  publish({ ...idle, checkedAtMs: 1, phase: "error" });
  publish({ ...idle, checkedAtMs: 1, message: null });
  expect(showMessageBox).not.toHaveBeenCalled();
  publish({ ...idle, checkedAtMs: 2 });
  // The same check time again: this state is broadcast, but opens no second notice.
  publish({ ...idle, checkedAtMs: 2 });
  state.window = window;
  publish({ ...idle, checkedAtMs: 3 });
  const box = expect.objectContaining({ title: "Desktop updates", message: "Up to date.", buttons: ["OK"] });
  expect(showMessageBox.mock.calls).toEqual([[box], [window, box]]);
  // Seven states were published, and the first came before the app was ready.
  expect(broadcastDesktopUpdaterState).toHaveBeenCalledTimes(6);
});
