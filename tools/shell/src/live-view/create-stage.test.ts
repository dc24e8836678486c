/*
 * Drives a stage on fake time, with a bare event emitter as its socket, to pin down how many
 * unanswered pings end a connection. `enter` starts the timers, the test emits the pongs itself,
 * and the mocked `terminate` records the outcome.
 */
import { EventEmitter } from "node:events";
import { afterEach, expect, test, vi } from "vitest";
import type { Controls } from "../control/create-controls.ts";
import type { Outside } from "../electron.ts";
import { createClipboard } from "../system/clipboard.ts";
import { createDialogs } from "../system/dialogs.ts";
import { createTheme } from "../system/native-theme.ts";
import { createNotifications } from "../system/notifications.ts";
import { createPower } from "../system/power.ts";
import { createScreens } from "../system/screen.ts";
import { createTrays } from "../system/tray.ts";
import { createStage } from "./create-stage.ts";

afterEach(() => vi.useRealTimers());

test("a connection may answer pings a minute late, and is closed when it stops answering", () => {
  // Must come before `enter`, whose `setInterval` calls would otherwise run on the real clock.
  vi.useFakeTimers();
  const outside = {
    app: { state: () => ({ name: "Fixture" }) },
    browser: { BrowserWindow: { getAllWindows: () => [] }, personal: { windows: () => [] } },
    clipboard: createClipboard(),
    dialogs: createDialogs(() => "/"),
    menus: { popup: () => null, applicationMenu: () => [] },
    notifications: createNotifications(),
    power: createPower(),
    screens: createScreens(),
    systemShell: {},
    theme: createTheme(() => {}),
    trays: createTrays(),
  } as unknown as Outside;
  const socket = Object.assign(new EventEmitter(), { send() {}, ping() {}, terminate: vi.fn() });
  const givenFiles = { start: "", keep: async () => "", remove() {} };
  createStage(outside, {} as Controls, { mark: "mark", givenFiles }).enter(socket as never);

  for (const _time of ["once", "again"]) {
    // With a ping every 3 s, the first round has 19 and the second 20 (at 60 to 117 s), which is
    // just what is allowed.
    vi.advanceTimersByTime(59_000);
    expect(socket.terminate).not.toHaveBeenCalled();
    socket.emit("pong");
  }
  // Now 22 pings go unanswered, at 120 to 183 s. The 21st exceeds the limit of 20.
  vi.advanceTimersByTime(66_000);
  expect(socket.terminate).toHaveBeenCalled();
});
