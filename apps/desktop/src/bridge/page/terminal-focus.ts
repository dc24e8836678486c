import { terminalFocusChannels } from "../contract/shell.ts";
import { type PageIpc, pageObject } from "./page-object.ts";

/** The text area through which the terminal widget reads the keyboard, in a terminal that takes images. */
const TERMINAL_INPUT = '[data-terminal-image-paste="true"] textarea.xterm-helper-textarea';

/** Tells the main process whether a native paste key is meant for a terminal. The page gets no clipboard access. */
export function reportTerminalFocus(ipc: PageIpc, window: Window): void {
  const { document } = window;
  if (!document) return;
  const lines = pageObject(terminalFocusChannels, ipc);
  const report = () => lines.reportTerminalFocus(document.activeElement?.matches(TERMINAL_INPUT) === true);
  document.addEventListener("focusin", report, true);
  document.addEventListener("focusout", () => lines.reportTerminalFocus(false), true);
  window.addEventListener("focus", report);
}
