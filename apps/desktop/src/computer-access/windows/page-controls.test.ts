import { expect, onTestFinished, test, vi } from "vitest";
import type { PlatformWindow } from "../../platform/windows.ts";
import { createPageControls } from "./page-controls.ts";

test("a click that the page accepted before it learned of a change doesn't count", async () => {
  vi.useFakeTimers({ toFake: ["performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const clicks = [{ action: "run" }, { action: "deny" }];
  const executeJavaScript = async (script: string) => {
    if (script !== "nextClick()") return;
    vi.advanceTimersByTime(300);
    return clicks.shift();
  };
  const controls = createPageControls({ webContents: { executeJavaScript } } as unknown as PlatformWindow);
  await controls.arm();
  expect(await controls.nextClick()).toEqual({ action: "deny" });
});
