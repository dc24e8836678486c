import { escapeHtml } from "../../foundation/escape-html.ts";

/** Text that is already HTML, so `markup` doesn't escape it. */
export class Markup {
  readonly html: string;

  constructor(html: string) {
    this.html = html;
  }
}

type Insert = Markup | string | number | false | null | Insert[];

/**
 * Builds HTML and escapes every inserted value except `Markup`. Write "&hellip;" and the like for characters beyond
 * ASCII: the build can't escape them in these templates, and a single one doubles the memory that the bundle's source
 * takes.
 */
export function markup(texts: TemplateStringsArray, ...inserts: Insert[]): Markup {
  return new Markup(String.raw({ raw: texts }, ...inserts.map(render)));
}

function render(insert: Insert): string {
  if (insert instanceof Markup) return insert.html;
  if (Array.isArray(insert)) return insert.map(render).join("");
  return insert === false || insert === null ? "" : escapeHtml(String(insert));
}
