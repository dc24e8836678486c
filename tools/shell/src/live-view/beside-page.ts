/** A field whose pop-up is missing in Chromium's pictures. `createWatchedPage` scales its place to window pixels. */
export interface PopupField {
  /**
   * The top left corner, measured by `open` from the outermost page that `toTop` can reach.
   */
  x: number;
  y: number;
  width: number;
  height: number;
  value: string;
  /** "select" or the type of an input. */
  kind: string;
  /**
   * In the order of the select's own options, so that an index in this list is what `choose`
   * expects. `group` is empty for an option outside of a group.
   */
  options: { text: string; group: string; disabled: boolean; selected: boolean }[];
}

export interface Look {
  cursor: string;
  title: string;
}

export interface BesidePage {
  look(x: number, y: number): Look;
  /** Sets the field whose pop-up was opened last to the option with this index, or to this value. */
  choose(value: number | string): void;
}

/**
 * Reports what the pictures of a page don't show, such as the cursor and pop-ups.
 *
 * Pages run it as source text, in an isolated world, so it uses nothing from outside itself but globals.
 */
export function startBesidePage(): void {
  const world = globalThis as unknown as { besidePage: BesidePage; tellShell(field: string): void };
  const DATE_TYPES = ["date", "datetime-local", "month", "time", "week"];
  // The field that `open` reported last. `choose` writes to it, and it stays set afterwards, so a
  // second choice reaches the same field.
  let field: HTMLSelectElement | HTMLInputElement | undefined;

  // A select with `multiple` or a size of 2 or more shows its options as a list within the page,
  // so it has no pop-up to report.
  const asSelect = (target: EventTarget | undefined) =>
    target instanceof HTMLSelectElement && !target.multiple && target.size < 2 && !target.disabled ? target : undefined;
  const asPicker = (event: MouseEvent) => {
    // The first entry of the path is the element inside an open shadow root, where `event.target`
    // would name its host.
    const target = event.composedPath()[0];
    if (!(target instanceof HTMLInputElement) || target.disabled || target.readOnly) return undefined;
    // Only the rightmost 24 pixels of a date field count as its button: with a `clientWidth` of
    // 200, a click at 177 opens the picker, and one at 176 just goes into the text. A colour field
    // opens wherever it is clicked.
    const isOnButton = DATE_TYPES.includes(target.type) && event.offsetX > target.clientWidth - 24;
    return target.type === "color" || isOnButton ? target : undefined;
  };

  function open(target: HTMLSelectElement | HTMLInputElement): void {
    field = target;
    const place = target.getBoundingClientRect();
    const { x, y } = toTop(target, place.x, place.y);
    // An option counts as disabled if its group is. For an option without a group, the parent is
    // the select itself, which `asSelect` has found enabled.
    const options = target instanceof HTMLSelectElement ? [...target.options] : [];
    const described: PopupField = {
      ...{ x, y, width: place.width, height: place.height, value: target.value },
      kind: target instanceof HTMLSelectElement ? "select" : target.type,
      options: options.map((option) => ({
        text: option.label,
        group: option.parentElement instanceof HTMLOptGroupElement ? option.parentElement.label : "",
        disabled: option.disabled || (option.parentElement as HTMLOptGroupElement).disabled === true,
        selected: option.selected,
      })),
    };
    world.tellShell(JSON.stringify(described));
  }

  // Adds up the offsets of nested frames: a field at (10, 20) in a frame at (100, 50) is at (110,
  // 70) on the page around it. `frameElement` is null in the top page, and also in a frame of
  // another origin, where the sum ends.
  function toTop(element: Element, x: number, y: number): { x: number; y: number } {
    const frame = element.ownerDocument.defaultView?.frameElement;
    if (!frame) return { x, y };
    const place = frame.getBoundingClientRect();
    return toTop(frame, x + place.x, y + place.y);
  }

  // Captures on the window, ahead of listeners on the page's elements. Chromium opens a select on
  // mousedown, so that is the event to prevent. This also prevents the focus, hence the call of
  // `focus`.
  addEventListener(
    "mousedown",
    (event) => {
      const select = event.button === 0 ? asSelect(event.composedPath()[0]) : undefined;
      if (!select) return;
      event.preventDefault();
      select.focus();
      open(select);
    },
    true,
  );
  addEventListener(
    "click",
    (event) => {
      const picker = asPicker(event);
      if (!picker) return;
      event.preventDefault();
      open(picker);
    },
    true,
  );
  addEventListener(
    "keydown",
    (event) => {
      const select = asSelect(event.composedPath()[0]);
      // The keys that open a select: Space, F4, and Alt with the up or down arrow. Arrows alone
      // keep their usual effect.
      const opens = event.key === " " || event.key === "F4" || (event.altKey && /^Arrow(Up|Down)$/.test(event.key));
      if (!select || !opens) return;
      event.preventDefault();
      open(select);
    },
    true,
  );

  world.besidePage = {
    look(x, y) {
      const range = document.createRange();
      let root: Document | ShadowRoot = document;
      let found: Element | null = null;
      // Descends through frames and shadow roots to the innermost element at the point. It ends
      // when a root finds nothing or the same element again, or when there is nothing to enter, as
      // with a frame of another origin, whose `contentDocument` is null.
      for (;;) {
        const next: Element | null = root.elementFromPoint(x, y);
        if (!next || next === found) break;
        found = next;
        // `instanceof` would fail here: a nested frame has constructors of its own.
        const isFrame: boolean = next.localName === "iframe";
        const inner: Document | ShadowRoot | null = isFrame
          ? (next as HTMLIFrameElement).contentDocument
          : next.shadowRoot;
        if (!inner) break;
        if (isFrame) {
          // The frame's document counts from its own corner: (110, 70) in a frame at (100, 50)
          // becomes (10, 20).
          const place = next.getBoundingClientRect();
          x -= place.x;
          y -= place.y;
        }
        root = inner;
      }
      if (!found) return { cursor: "default", title: "" };
      // Tests the boxes of the text's lines, so the empty space beside a short line doesn't count
      // as text.
      const isOver = (node: Node) => {
        if (node.nodeType !== Node.TEXT_NODE) return false;
        range.selectNodeContents(node);
        return [...range.getClientRects()].some((r) => x >= r.left && x <= r.right && y >= r.top && y <= r.bottom);
      };
      // A computed cursor of "auto" leaves the choice to the browser, so `auto` imitates it: a
      // pointer on links, a text cursor on fields and selectable text. Any other value is reported
      // unchanged.
      const { cursor, userSelect } = getComputedStyle(found);
      const auto = found.matches("a[href], a[href] *")
        ? "pointer"
        : found.matches("input, textarea") || (userSelect !== "none" && [...found.childNodes].some(isOver))
          ? "text"
          : "default";
      return { cursor: cursor === "auto" ? auto : cursor, title: found.closest<HTMLElement>("[title]")?.title ?? "" };
    },
    choose(value) {
      if (!field) return;
      if (field instanceof HTMLSelectElement) field.selectedIndex = Number(value);
      else field.value = String(value);
      // Values set by a script fire no events, so without these two the page wouldn't notice the
      // choice.
      for (const type of ["input", "change"]) field.dispatchEvent(new Event(type, { bubbles: true }));
    },
  };
}
