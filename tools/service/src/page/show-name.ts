import { el } from "./dom.ts";

/** Line ends and the like, and the signs that turn the direction of what follows. */
const UNSEEN = /[\p{Cc}\u202a-\u202e\u2066-\u2069]/gu;

/** A name or path that anybody may have given, so that all of it shows and nothing around it changes. */
export function showName(name: string): HTMLElement {
  const text = name.replace(UNSEEN, (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, "0")}`);
  return el("bdi", { class: "name", title: name }, text);
}
