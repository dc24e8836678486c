export type Child = Node | string | false | null | undefined | Child[];

const HANDLERS = [
  ...(["onclick", "onkeydown", "oninput", "onchange", "onsubmit", "oncancel"] as const),
  ...(["ondragover", "ondrop", "onpaste"] as const),
];

/** The element that lost the focus because it was disabled. It gets the focus back once it is enabled. */
let resting: HTMLElement | null = null;

/** An element with its attributes, handlers and children. */
export function el(tag: string, props: Record<string, unknown> = {}, ...children: Child[]): HTMLElement {
  const node = document.createElement(tag);
  for (const [name, value] of Object.entries(props)) {
    if (name.startsWith("on")) Object.assign(node, { [name]: value });
    else if (value !== false && value !== null && value !== undefined)
      node.setAttribute(name, value === true ? "" : String(value));
  }
  node.append(...flatten(children));
  return node;
}

/** For children that come and go: an empty text takes their place, so that later ones keep their elements and focus. */
export function slots(...children: Child[]): Child {
  return children.map((child) => child || "");
}

/**
 * Makes `target` show the given children, changing only what differs, so that focus, scroll and typed text stay. What a
 * library has put into an element with `data-foreign` stays, too.
 */
export function show(target: Element, ...children: Child[]): void {
  morphChildren(target, flatten(children));
}

function flatten(children: Child[]): (Node | string)[] {
  return children.flatMap((child) => {
    if (Array.isArray(child)) return flatten(child);
    return child === false || child === null || child === undefined ? [] : [child];
  });
}

function morphChildren(target: Element, next: (Node | string)[]): void {
  for (const [index, item] of next.entries()) {
    const node = typeof item === "string" ? document.createTextNode(item) : item;
    const old = findByKey(target, index, node) ?? target.childNodes[index];
    if (old && old !== target.childNodes[index]) target.insertBefore(old, target.childNodes[index]!);
    if (!old) target.append(node);
    else if (!morph(old, node)) old.replaceWith(node);
  }
  while (target.childNodes.length > next.length) target.lastChild!.remove();
}

/** Finds the element with the same key, so that a list's entry keeps its element when it changes places. */
function findByKey(target: Element, from: number, next: Node): ChildNode | undefined {
  const key = next instanceof HTMLElement && next.dataset.key;
  if (!key) return undefined;
  return [...target.childNodes].slice(from).find((node) => node instanceof HTMLElement && node.dataset.key === key);
}

/** Turns the old node into the new one. Returns false if that isn't possible. */
function morph(old: Node, next: Node): boolean {
  if (old.nodeName !== next.nodeName) return false;
  if (!(old instanceof HTMLElement && next instanceof HTMLElement)) {
    if (old instanceof Text) changeText(old, (next as Text).data);
    return old instanceof Text || old.isEqualNode(next);
  }
  if (old.dataset.key !== next.dataset.key) return false;
  const hadFocus = old === document.activeElement;
  for (const { name, value } of next.attributes) if (old.getAttribute(name) !== value) old.setAttribute(name, value);
  for (const { name } of [...old.attributes]) {
    // Details and dialogs stay open or closed, as the person left them.
    const isTheirs = name === "open" && (old.nodeName === "DETAILS" || old.nodeName === "DIALOG");
    if (!next.hasAttribute(name) && !isTheirs) old.removeAttribute(name);
  }
  if (hadFocus && old.matches(":disabled")) resting = old;
  else if (old === resting && !old.matches(":disabled")) {
    resting = null;
    if (document.activeElement === document.body) old.focus();
  }
  // A click has ticked or cleared a checkbox even if the page's state stays the same, so set it again.
  if (old instanceof HTMLInputElement) old.checked = (next as HTMLInputElement).checked;
  for (const name of HANDLERS) Object.assign(old, { [name]: next[name] });
  const isLeftAlone = old.nodeName === "TEXTAREA" || "foreign" in next.dataset;
  if (!isLeftAlone) morphChildren(old, [...next.childNodes]);
  return true;
}

/** Removes text only at the beginning and adds it only at the end: a selection in a program's growing output stays. */
function changeText(node: Text, next: string): void {
  const { data } = node;
  let gone = 0;
  while (!next.startsWith(data.slice(gone))) gone++;
  if (gone > 0) node.deleteData(0, gone);
  if (node.length < next.length) node.appendData(next.slice(node.length));
}

/** Creates an element from markup, which must be this page's own. */
export function drawing(markup: string): Node {
  const template = document.createElement("template");
  template.innerHTML = markup;
  return template.content.firstElementChild!;
}
