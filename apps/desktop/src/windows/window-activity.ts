/*
 * Reduces a window to the focus and visibility flags its page is told, counting a minimised window
 * as not visible and a missing or destroyed one as neither.
 */
import type { DesktopWindowActivityState } from "../bridge/contract/shell.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import { isWindowUsable } from "./window-queries.ts";

export function buildDesktopWindowActivityState(window: PlatformWindow | null): DesktopWindowActivityState {
  if (!isWindowUsable(window)) return { focused: false, visible: false };
  return { focused: window.isFocused(), visible: window.isVisible() && !window.isMinimized() };
}
