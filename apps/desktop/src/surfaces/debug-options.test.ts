/*
 * Checks what counts as a change in the debug options, with two mocks in place of the menu and the
 * page. The return value, the number of refreshes and the last event sent must agree with each
 * other.
 */
import { expect, test, vi } from "vitest";
import type { DesktopDebugMenuItem } from "../bridge/contract/shell.ts";
import { createDebugOptions } from "./debug-options.ts";

function createOptions() {
  const refreshApplicationMenu = vi.fn();
  const sendMainWindowEvent = vi.fn();
  return {
    options: createDebugOptions({ refreshApplicationMenu, sendMainWindowEvent }),
    refreshApplicationMenu,
    sendMainWindowEvent,
  };
}

test("the first choice of a run always counts as a change, the same choice again doesn't", () => {
  const { options, sendMainWindowEvent } = createOptions();
  expect(options.getDesktopDebugLogCategories()).toBeNull();
  // An empty choice still differs from the null at the start, so it counts; repeated, it is the
  // same.
  expect(options.applyDesktopDebugLogCategories([])).toBe(true);
  expect(options.applyDesktopDebugLogCategories([])).toBe(false);
  expect(options.applyDesktopDebugLogCategories(["daemon", "workbench", "other"])).toBe(true);
  expect(sendMainWindowEvent.mock.lastCall).toEqual([
    "desktop-shell:debug-log-categories-changed",
    { categories: ["workbench", "daemon"] },
  ]);
  expect(options.applyTranscriptProvenanceDebugEnabled(false)).toBe(true);
  // Anything but true means false, which is already set.
  expect(options.applyTranscriptProvenanceDebugEnabled("yes")).toBe(false);
});

test("the page's menu items rebuild the menu only when one has changed, and the page learns of clicks", () => {
  const { options, refreshApplicationMenu, sendMainWindowEvent } = createOptions();
  const item: DesktopDebugMenuItem = {
    id: "grid",
    label: "Grid",
    type: "checkbox",
    checked: false,
    enabled: true,
    group: "diagnostics",
  };
  expect(options.setRendererDebugMenuItems([item])).toBe(true);
  // A copy with equal fields is no change, though it is a different object.
  expect(options.setRendererDebugMenuItems([{ ...item }])).toBe(false);
  expect(options.setRendererDebugMenuItems([{ ...item, group: "toolWindows" }])).toBe(true);
  // Two of the three calls changed something; the equal list caused no rebuild.
  expect(refreshApplicationMenu).toHaveBeenCalledTimes(2);
  expect(options.applyRendererDebugMenuItemToggle("grid", true)).toBe(true);
  // The first toggle was stored, so asking for the same state again does nothing.
  expect(options.applyRendererDebugMenuItemToggle("grid", true)).toBe(false);
  expect(sendMainWindowEvent.mock.lastCall).toEqual([
    "desktop-shell:debug-menu-item-toggled",
    { id: "grid", checked: true },
  ]);
});
