import { findElement } from "./find-element.ts";

const STATUS_CLEAR_DELAY_MS = 3500;

/** A success message disappears by itself; an error stays until the next message. */
export function createStatusLine() {
  const line = findElement("status", HTMLElement);
  let timer: ReturnType<typeof setTimeout> | undefined;
  return { set };

  function set(text: string, kind: "error" | "success"): void {
    clearTimeout(timer);
    line.textContent = text;
    line.classList.toggle("error", kind === "error");
    if (kind === "success") timer = setTimeout(() => set("", "success"), STATUS_CLEAR_DELAY_MS);
  }
}
