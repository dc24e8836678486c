import type { PlatformEvent } from "../../platform/events.ts";
import type { KeyInput } from "../../platform/web-contents.ts";
import type { PlatformWindow } from "../../platform/windows.ts";

/**
 * Lets F6 move the focus between the main window and a question's window, which appeared without taking the focus.
 * Returns a function that removes the shortcut once the question has closed.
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
