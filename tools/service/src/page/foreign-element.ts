import { type Child, el } from "./dom.ts";

/**
 * Defines an element whose content `start` draws when the element is added to the page. Later redraws by `show` leave
 * that content alone, unless the key changes. The function that `start` returns runs when the element is removed.
 */
export function defineForeignElement<Surroundings extends object>(
  name: string,
  start: (target: Element, surroundings: Surroundings) => () => void,
): (key: string, surroundings: Surroundings) => Child {
  class ForeignElement extends HTMLElement {
    surroundings!: Surroundings;
    private stop = () => {};

    connectedCallback(): void {
      this.stop = start(this, this.surroundings);
    }

    disconnectedCallback(): void {
      this.stop();
    }
  }
  customElements.define(name, ForeignElement);
  return (key, surroundings) =>
    Object.assign(el(name, { "data-foreign": true, "data-key": `${name}-${key}` }), { surroundings });
}
