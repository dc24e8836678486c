/*
 * Draws the client's top-level menus as a row of buttons and passes chosen items back over the
 * link. The returned function takes a new scene: it stores the menus but rebuilds the row only if
 * names or visibility changed. Mouse presses, F10, Alt and the arrow keys all end in `open`, which
 * hands the submenu to `openMenu`. `choose` runs the selected item, and sends the browser's
 * clipboard ahead of a paste.
 */
import type { Scene } from "../scene.ts";
import { el } from "./dom.ts";
import { toBase64 } from "./keyboard.ts";
import type { Link } from "./link.ts";
import { openMenu } from "./menu.ts";
import { IS_MAC } from "./read-key.ts";

/** Shows the client's menu bar. While one menu is open, moving the mouse over another one opens that. */
export function createMenuBar(bar: HTMLElement, link: Link): (scene: Scene) => void {
  // The name, labels and visibility last drawn, as JSON. A scene that differs only inside a
  // submenu keeps the buttons, and with them the open menu's anchor.
  let shown = "";
  let openIndex = -1;
  // Replaced by every scene, even when the row isn't redrawn, so that `open` reads current
  // submenus.
  let menus: Scene["menu"] = [];
  let isAltAlone = false;
  // Alt held during a click isn't Alt alone, so its release must not open a menu.
  addEventListener("mousedown", () => {
    isAltAlone = false;
  });
  // Captures, to see keys before listeners on the focused element can stop them.
  for (const type of ["keydown", "keyup"] as const) addEventListener(type, openByKey, true);

  return ({ name, menu }) => {
    menus = menu;
    const next = JSON.stringify([name, menu.map(({ label, visible }) => [label, visible])]);
    if (next === shown) return;
    shown = next;
    bar.replaceChildren(
      el("b", {}, name),
      ...menu.map((entry, index) => {
        // Invisible menus keep a hidden button, so a button's position equals its index in
        // `menus`.
        const button = el("button", { hidden: !entry.visible, ariaHasPopup: "menu" }, entry.label);
        button.onmousedown = (event) => {
          event.preventDefault();
          open(button, index);
        };
        // The mouse has already opened the menu on mousedown. A click with detail 0 comes from the
        // keyboard or from a script.
        button.onclick = (event) => event.detail === 0 && open(button, index);
        return button;
      }),
    );
  };

  /** Opens the first menu on F10 and, except on a Mac, when Alt is pressed and released alone. */
  function openByKey(event: KeyboardEvent): void {
    const { altKey, ctrlKey, key, metaKey, shiftKey, type } = event;
    const isHeld = altKey || ctrlKey || metaKey || shiftKey;
    // Reads `isAltAlone` before the next line overwrites it. Alt down sets it, and Alt up finds it
    // set; with Alt+Tab, the Tab press clears it in between.
    const isWanted = type === "keydown" ? key === "F10" && !isHeld : key === "Alt" && isAltAlone && !IS_MAC;
    isAltAlone = type === "keydown" && key === "Alt" && !(ctrlKey || metaKey || shiftKey);
    if (!isWanted || document.querySelector("dialog[open], .menu-layer")) return;
    event.preventDefault();
    if (type === "keydown") event.stopImmediatePropagation();
    turn(-1, 1);
  }

  /** Opens the next or previous menu, and starts over at the end. */
  function turn(from: number, step: -1 | 1): void {
    // Hidden buttons are skipped for the step but counted for the index. With three visible menus,
    // right from the last gives 3 % 3 = 0, and left from the first gives -1, which `at` reads as
    // the last. From -1, step 1 lands on 0. With none visible, the index is NaN and nothing is
    // found.
    const buttons = [...bar.querySelectorAll("button")];
    const shown = buttons.filter(({ hidden }) => !hidden);
    const next = shown.at((shown.indexOf(buttons[from]!) + step) % shown.length);
    if (next) open(next, buttons.indexOf(next));
  }

  function open(button: HTMLElement, index: number): void {
    const { left, bottom } = button.getBoundingClientRect();
    openMenu({
      entries: menus[index]?.submenu ?? [],
      at: { x: left, y: bottom },
      onChoose: (path) =>
        void choose(link, menus[index]?.submenu ?? [], path, () => link.post("chooseMenuItem", [index, ...path])),
      onTurn: (step) => turn(index, step),
      onClose: () => {
        button.ariaExpanded = "false";
        if (openIndex === index) {
          openIndex = -1;
          removeEventListener("mousemove", follow);
        }
      },
    });
    // Set only after `openMenu`, which first closes the previous menu: that menu's `onClose`
    // resets `openIndex` and removes the listener.
    openIndex = index;
    button.ariaExpanded = "true";
    addEventListener("mousemove", follow);
  }

  function follow({ clientX, clientY }: MouseEvent): void {
    const buttons = [...bar.querySelectorAll("button")];
    const index = buttons.findIndex((button) => {
      const { left, right, bottom } = button.getBoundingClientRect();
      return clientY < bottom && clientX >= left && clientX < right;
    });
    // Without the comparison, each mouse move over the open menu's own button would open it anew.
    if (index >= 0 && index !== openIndex) open(buttons[index]!, index);
  }
}

/** Runs a menu item. If it pastes, first sends the client what the browser's clipboard holds. */
export async function choose(link: Link, entries: Scene["menu"], path: number[], run: () => void): Promise<void> {
  // The path [2, 1] means entry 1 in the submenu of entry 2: all steps but the last descend.
  const last = path.at(-1) ?? 0;
  const siblings = path.slice(0, -1).reduce((items, step) => items[step]?.submenu ?? [], entries);
  const { label = "", role = label } = siblings[last] ?? {};
  if (/^paste/i.test(role)) {
    try {
      const content = await readClipboard();
      if (content.text || content.png) link.post("bringClipboard", content);
    } catch {
      // Browsers without a lasting "clipboard-read" permission ask each time, so the person has just refused.
      const permission = { name: "clipboard-read" as PermissionName };
      // If the browser can't answer the query, the menu is dismissed and nothing is pasted. If it
      // can, the item still runs, without new clipboard content.
      const lasting = await navigator.permissions.query(permission).catch(() => null);
      if (!lasting) return link.post("dismissMenu");
    }
  }
  run();
}

/**
 * Takes the first item that offers each type. Either field may be undefined, and a refused read
 * rejects, which `choose` handles.
 */
async function readClipboard(): Promise<{ text?: string; png?: string }> {
  const items = await navigator.clipboard.read();
  const find = (type: string) => items.find(({ types }) => types.includes(type))?.getType(type);
  const [text, picture] = await Promise.all([find("text/plain"), find("image/png")]);
  return { text: await text?.text(), png: picture && (await toBase64(picture)) };
}
