import { escapeHtml } from "../../foundation/escape-html.ts";

/** Text that is HTML. */
export class Markup {
  readonly html: string;

  constructor(html: string) {
    this.html = html;
  }
}

type Insert = Markup | string | number | false | null | Insert[];

/**
 * HTML in which everything inserted is shown as text, unless it is `Markup` itself. Write "&hellip;" and the like: the
 * build can't escape these texts, and one character beyond ASCII doubles the memory that the program's text takes.
 */
export function markup(texts: TemplateStringsArray, ...inserts: Insert[]): Markup {
  return new Markup(String.raw({ raw: texts }, ...inserts.map(render)));
}

function render(insert: Insert): string {
  if (insert instanceof Markup) return insert.html;
  if (Array.isArray(insert)) return insert.map(render).join("");
  return insert === false || insert === null ? "" : escapeHtml(String(insert));
}
