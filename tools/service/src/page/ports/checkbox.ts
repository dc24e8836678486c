/*
 * Builds a labelled checkbox that hands its new state to the caller on each change.
 */
import { type Child, el } from "../dom.ts";

export function checkbox(label: string, checked: boolean, onChange: (checked: boolean) => unknown): Child {
  const onchange = ({ target }: Event) => onChange((target as HTMLInputElement).checked);
  return el("label", {}, el("input", { type: "checkbox", checked, onchange }), label);
}
