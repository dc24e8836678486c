import { el } from "./dom.ts";

/** Control characters, such as line ends, and those that change the direction of the text. */
const UNSEEN = /[\p{Cc}\u202a-\u202e\u2066-\u2069]/gu;

/** Shows a name or path that anybody may have chosen, so that nothing in it is hidden or changes the text around it. */
export function showName(name: string): HTMLElement {
  const text = name.replace(UNSEEN, (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, "0")}`);
  return el("bdi", { class: "name", title: name }, text);
}
