import { expect, onTestFinished, test, vi } from "vitest";
import type { PlatformWindow } from "../../platform/windows.ts";
import { createPageControls } from "./page-controls.ts";

test("a click doesn't count that the page took before it heard of a change", async () => {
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
