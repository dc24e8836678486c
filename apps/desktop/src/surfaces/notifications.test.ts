import { EventEmitter } from "node:events";
import { beforeEach, expect, test, vi } from "vitest";
import { createNotificationRuntime } from "./notifications.ts";

class FakeNotification extends EventEmitter {
  static all: FakeNotification[] = [];
  static isSupported = () => true;
  readonly options: object;
  close = vi.fn();
  show = vi.fn();

  constructor(options: object) {
    super();
    this.options = options;
    FakeNotification.all.push(this);
  }
}

const request = { clientThreadId: "thread-a", alias: " web ", title: "Ready", body: "Agent replied" };
const requestMainWindowEvent = vi.fn();
let isSoundEnabled = true;
let runtime: ReturnType<typeof createNotificationRuntime>;

beforeEach(() => {
  FakeNotification.all = [];
  runtime = createNotificationRuntime({
    Notification: FakeNotification as never,
    isSoundEnabled: () => isSoundEnabled,
    requestMainWindowEvent,
  });
});

test("a thread has one notification, which stays when the replaced one closes late", () => {
  runtime.showThreadReadyNotification(request);
  isSoundEnabled = false;
  runtime.showThreadReadyNotification({ ...request, alias: "api" });
  const [first, second] = FakeNotification.all;
  expect(first?.close).toHaveBeenCalled();
  expect([first, second].map((shown) => shown?.options)).toMatchObject([{ silent: false }, { silent: true }]);

  first?.emit("close");
  second?.emit("click");
  expect(requestMainWindowEvent.mock.calls).toEqual([
    ["desktop-shell:thread-ready-notification-activated", { alias: "api", clientThreadId: "thread-a" }],
  ]);
  expect(runtime.hideThreadReadyNotification("thread-a")).toBe(true);
  expect(runtime.hideThreadReadyNotification("thread-a")).toBe(false);
});

test("an invalid request keeps the thread's notification, and the end of the client closes all", () => {
  runtime.showThreadReadyNotification(request);
  runtime.showThreadReadyNotification({ ...request, clientThreadId: "thread-b" });
  expect(() => runtime.showThreadReadyNotification({ ...request, body: " " })).toThrow(
    "Notification body is required.",
  );
  expect(FakeNotification.all.some(({ close }) => close.mock.calls.length > 0)).toBe(false);
  runtime.clearThreadReadyNotifications();
  expect(FakeNotification.all.every(({ close }) => close.mock.calls.length === 1)).toBe(true);
});
