/*
 * Builds menus as DOM elements in one layer on the page, with at most one menu open at a time.
 * `openMenu` makes the layer, and the inner `show` draws one level of entries, calling itself for
 * submenus with a longer path. Key events bubble from the button to its menu and then to the
 * layer, and a handler that has dealt with a key stops it there. Choosing an item closes
 * everything first and then reports the path.
 */
import { el, icon, place } from "./dom.ts";

/**
 * Left out, `enabled` and `visible` count as true, since only an explicit false is tested.
 */
export interface MenuEntry {
  label: string;
  type?: string;
  accelerator?: string;
  checked?: boolean;
  enabled?: boolean;
  visible?: boolean;
  submenu?: MenuEntry[];
}

interface MenuOptions {
  entries: MenuEntry[];
  /** The menu's upper left corner. Where there is no room, the menu moves. */
  at: { x: number; y: number };
  minWidth?: number;
  /** The path has an entry's index for each level of submenus. */
  onChoose(path: number[]): void;
  /**
   * Runs before `onChoose`, with true if an item was chosen and false on Escape, a press outside
   * or replacement by another menu.
   */
  onClose?(isChosen: boolean): void;
  /** Called when an arrow key asks for the menu on the left or on the right. */
  onTurn?(step: -1 | 1): void;
}

let open: { layer: HTMLElement; close(): void } | null = null;

/** Opens a menu, after closing any other. Returns a function that closes it. */
export function openMenu({ entries, at, minWidth = 0, onChoose, onClose, onTurn }: MenuOptions): () => void {
  // Must come before `before` is read: closing gives the focus back to where it was, and that
  // element is the one to remember.
  open?.close();
  const layer = el("div", { className: "menu-layer" });
  const before = document.activeElement as HTMLElement | null;
  const close = (isChosen = false) => {
    // A caller may keep the close function after its menu is gone. This makes a second call
    // harmless to a newer menu.
    if (open?.layer !== layer) return;
    open = null;
    layer.remove();
    before?.focus();
    onClose?.(isChosen);
  };
  open = { layer, close };
  // Presses on an item bubble up to here too, but have another target.
  layer.onmousedown = (event) => event.target === layer && close();
  layer.oncontextmenu = (event) => event.preventDefault();
  layer.onkeydown = (event) => {
    if (event.key === "Escape") close();
    else if (event.key === "ArrowLeft") onTurn?.(-1);
    else if (event.key === "ArrowRight") onTurn?.(1);
    event.stopPropagation();
  };
  document.body.append(layer);
  const list = show(entries, [], at, layer);
  (list.querySelector<HTMLElement>("[aria-checked=true]") ?? list).focus();
  return close;

  function show(
    items: MenuEntry[],
    path: number[],
    corner: { x: number; y: number; left?: number },
    parent: HTMLElement,
  ) {
    const menu = el("div", { className: "menu", role: "menu", tabIndex: -1 });
    if (path.length === 0) menu.style.minWidth = `${minWidth}px`;
    let submenu: HTMLElement | null = null;
    // Skipped entries still count, so the path fits the caller's own array.
    for (const [index, item] of items.entries()) {
      if (item.visible === false) continue;
      if (item.type === "separator") {
        menu.append(el("hr"));
        continue;
      }
      const isOff = item.enabled === false;
      const button = el(
        "button",
        { className: "menu-item", role: "menuitem", disabled: isOff },
        el("span", { className: "mark" }, item.checked ? icon("tick") : ""),
        el("span", {}, item.label),
        el("kbd", { ariaHidden: "true" }, item.submenu ? icon("more") : describeKeys(item.accelerator)),
      );
      if (item.checked) button.ariaChecked = "true";
      const enter = () => {
        submenu?.remove();
        submenu = null;
        if (!item.submenu) return;
        const { right, left, top } = button.getBoundingClientRect();
        // The submenu goes into the layer, not into this menu. `left` lets it open on the button's
        // other side if the right has no room.
        submenu = show(item.submenu, [...path, index], { x: right - 2, y: top - 5, left }, layer);
      };
      button.onmouseenter = () => {
        button.focus();
        enter();
      };
      button.onclick = () => {
        if (item.submenu) return enter();
        // Closes first, so that the focus is back and `onClose` has run when the caller acts on
        // the choice.
        close(true);
        onChoose([...path, index]);
      };
      button.onkeydown = (event) => {
        if (event.key !== "ArrowRight" || !item.submenu) return;
        // Otherwise the layer would take the same key as a request for the next menu in the bar.
        event.stopPropagation();
        enter();
        submenu?.querySelector<HTMLElement>("button:enabled")?.focus();
      };
      menu.append(button);
    }
    menu.onkeydown = (event) => {
      const buttons = [...menu.querySelectorAll<HTMLElement>("button:enabled")];
      const now = buttons.indexOf(document.activeElement as HTMLElement);
      // With nothing focused, `now` is -1: down gives 0, the first button, and up gives -1 - 1 + 1
      // = -1, the last. Down from the last of four gives 4 % 4 = 0.
      const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
      const next = step
        ? buttons.at((now + step + (now < 0 && step < 0 ? 1 : 0)) % buttons.length)
        : event.key.length === 1 && event.key !== " "
          ? findByLetter(buttons, now, event.key)
          : undefined;
      next?.focus();
      // Left closes only this submenu. At the top level the event goes on to the layer, which
      // calls `onTurn`.
      if (event.key === "ArrowLeft" && path.length > 0) {
        event.stopPropagation();
        menu.remove();
      }
      if (next || event.key === "Tab") event.preventDefault();
    };
    parent.append(menu);
    // Only an element in the document has a size, so the menu is measured after it is appended.
    const { width, height } = menu.getBoundingClientRect();
    // In a window 1000 wide, a submenu 200 wide at x 848 would end at 1048. If its button begins
    // at 700, it moves to 700 - 200 = 500. A top-level menu has no `left` and ends 4 pixels from
    // the window's edge.
    const turned = (corner.left ?? innerWidth) - width;
    place(menu, {
      x: Math.max(4, corner.x + width > innerWidth - 4 ? Math.min(turned, innerWidth - width - 4) : corner.x),
      y: Math.max(4, Math.min(corner.y, innerHeight - height - 4)),
    });
    return menu;
  }
}

/**
 * Searches from the button after the focused one and ends with that one, so pressing a letter
 * repeatedly cycles through the matches.
 */
function findByLetter(buttons: HTMLElement[], now: number, letter: string): HTMLElement | undefined {
  const inOrder = [...buttons.slice(now + 1), ...buttons.slice(0, now + 1)];
  return inOrder.find((button) => button.textContent?.toLowerCase().startsWith(letter.toLowerCase()));
}

/**
 * The order matters: "Shift+CmdOrCtrl+Z" first becomes "Shift+Ctrl+Z", which the last step turns
 * into "Ctrl+Shift+Z".
 */
function describeKeys(accelerator = ""): string {
  return accelerator
    .replace(/CommandOrControl|CmdOrCtrl|Control/i, "Ctrl")
    .replace(/\+Plus$/i, "++")
    .replace(/^Shift\+Ctrl/, "Ctrl+Shift");
}
