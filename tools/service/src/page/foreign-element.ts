import { type Child, el } from "./dom.ts";

/**
 * Defines an element that draws itself as long as it stands in the page, which leaves it alone. What `start` returns ends
 * it. Elements with another key begin anew.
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
