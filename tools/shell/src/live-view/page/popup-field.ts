/*
 * Opens a list or a native picker just below a field that is drawn on a canvas, and posts the
 * choice to the client as "choose". A select sends the option's index, the other kinds send the
 * input's new value.
 */
import type { PopupField } from "../beside-page.ts";
import { el, place } from "./dom.ts";
import type { Link } from "./link.ts";
import { type MenuEntry, openMenu } from "./menu.ts";

/** Opens the pop-up of a page's field: a list of its options, or the browser's own picker of dates and colours. */
export function openPopupField(field: PopupField, page: number, canvas: HTMLCanvasElement, link: Link): void {
  // The field's position is relative to the canvas, the menu's to the window.
  const { left, top } = canvas.getBoundingClientRect();
  const at = { x: left + field.x, y: top + field.y + field.height };
  if (field.kind === "select") openOptions(field, page, at, link);
  else openPicker(field, page, at, link);
}

function openOptions({ options, width }: PopupField, page: number, at: { x: number; y: number }, link: Link): void {
  const entries: MenuEntry[] = [];
  // Maps a menu entry to its option, as headings shift the indexes. Pear in Fruit and Leek in
  // Vegetables give four entries and the places [-1, 0, -1, 1].
  const places: number[] = [];
  let group = "";
  for (const [index, option] of options.entries()) {
    // `push` returns the new length, so one less is the new entry's index. A heading is disabled
    // and can't be chosen.
    if (option.group && option.group !== group) places[entries.push({ label: option.group, enabled: false }) - 1] = -1;
    group = option.group;
    const { text: label, disabled, selected: checked } = option;
    places[entries.push({ label, checked, enabled: !disabled }) - 1] = index;
  }
  const onChoose = ([chosen = 0]: number[]) => link.post("choose", page, places[chosen] ?? 0);
  openMenu({ entries, at, minWidth: width, onChoose });
}

function openPicker({ kind, value }: PopupField, page: number, at: { x: number; y: number }, link: Link): void {
  const input = el("input", { type: kind, value, className: "hidden-picker" });
  place(input, at);
  const finish = () => {
    // Closing the picker without a change sends nothing.
    if (input.value !== value) link.post("choose", page, input.value);
    input.remove();
  };
  input.onchange = input.onblur = finish;
  // The input must be in the document before it can take the focus or show its picker.
  document.body.append(input);
  input.focus();
  input.showPicker();
}
