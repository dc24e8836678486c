/**
 * Builds the page's elements without a framework: el makes HTML elements from properties and
 * children, icon draws a named shape as SVG, and place writes pixel positions and sizes into an
 * element's style. Children may be false, null or undefined, so that callers can write a condition
 * in place of a child.
 */
type Child = Node | string | false | null | undefined;

/** An element with its properties and children. */
export function el<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  props: Partial<Omit<HTMLElementTagNameMap[Tag], "style">> = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  // These are set as properties, not attributes, so event handlers can be passed as functions and
  // className is the name to use.
  const node = Object.assign(document.createElement(tag), props);
  node.append(...children.filter((child) => child !== false && child !== null && child !== undefined));
  return node;
}

const SHAPES = {
  back: "M10 3 5 8l5 5",
  close: "M4 4l8 8M12 4l-8 8",
  computer: "M2 3h12v8H2zM6 14h4M8 11v3",
  file: "M4 2h5l3 3v9H4zM9 2v3h3",
  folder: "M2 4h4l1.5 2H14v7H2z",
  minimize: "M4 8h8",
  more: "M6 4l4 4-4 4",
  reload: "M13 8a5 5 0 1 1-1.5-3.5M13 2v3h-3",
  restore: "M5.5 5.5V3.5h7v7h-2M3.5 5.5h7v7h-7z",
  tick: "M3.5 8.5l3 3 6-7",
  maximize: "M4 4h8v8H4z",
} as const;

export type IconName = keyof typeof SHAPES;

/** A small line drawing in the colour of the text. */
export function icon(name: IconName): SVGSVGElement {
  // SVG elements need their namespace: createElement("svg") would give an unknown HTML element
  // that draws nothing.
  const drawing = document.createElementNS("http://www.w3.org/2000/svg", "svg");
  drawing.setAttribute("viewBox", "0 0 16 16");
  drawing.setAttribute("aria-hidden", "true");
  const path = document.createElementNS("http://www.w3.org/2000/svg", "path");
  path.setAttribute("d", SHAPES[name]);
  drawing.append(path);
  return drawing;
}

/** Sets an element's position and size, as far as they are given. */
export function place(element: HTMLElement, sides: Partial<Record<"x" | "y" | "width" | "height", number>>): void {
  const { x, y, width, height } = sides;
  // The comparison with undefined lets 0 through, which moves an element back to the edge.
  if (x !== undefined) element.style.left = `${x}px`;
  if (y !== undefined) element.style.top = `${y}px`;
  if (width !== undefined) element.style.width = `${width}px`;
  if (height !== undefined) element.style.height = `${height}px`;
}
