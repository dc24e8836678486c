import type { PlatformEvent } from "../../platform/events.ts";
import type { KeyInput } from "../../platform/web-contents.ts";
import type { PlatformWindow } from "../../platform/windows.ts";

/**
 * F6 leads from the main window to a question that came up without taking the keyboard, and back. Answers how to stop once
 * the question has gone.
 */
export function leadKeyboard(main: PlatformWindow, question: PlatformWindow): () => void {
  const leadTo =
    (target: PlatformWindow) =>
    (event: PlatformEvent, { key, type }: KeyInput) => {
      if (type !== "keyDown" || key !== "F6" || !question.isVisible()) return;
      event.preventDefault();
      target.focus();
    };
  const leadToQuestion = leadTo(question);
  main.webContents.on("before-input-event", leadToQuestion);
  question.webContents.on("before-input-event", leadTo(main));
  return () => {
    if (!main.isDestroyed()) main.webContents.removeListener("before-input-event", leadToQuestion);
  };
}
