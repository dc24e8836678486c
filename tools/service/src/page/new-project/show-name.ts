import { el } from "../dom.ts";

/** A name or path that anybody may have given: it can't turn the text around it, and what is invisible in it shows. */
export function showName(name: string): HTMLElement {
  // Every control character has a picture of its own at this distance.
  const text = [...name].map((sign) => (sign < " " ? String.fromCodePoint(sign.codePointAt(0)! + 0x2400) : sign));
  return el("bdi", { class: "name", title: name }, text.join(""));
}
