import { buildQuestionPage } from "../../question-windows/build-question-page.ts";
import { type Markup, markup } from "./markup.ts";
import { PAGE_STYLE } from "./page-style.ts";

/** Makes screen readers announce the section's question and facts when its first button gets the focus. */
export function questionOf(id: string): Markup {
  return markup` role="alertdialog" aria-labelledby="${id}-question" aria-describedby="${id}-facts"`;
}

/** The buttons do nothing before `CLICK_SETUP_SCRIPT` has run. */
export function buildDocument({
  body,
  frameless = false,
  mainClass = "",
  title,
}: {
  body: Markup;
  frameless?: boolean;
  mainClass?: string;
  title: string;
}): string {
  return buildQuestionPage({
    body: markup`<main class="${mainClass}">${body}</main>`.html,
    bodyClass: frameless ? "arming frameless" : "arming",
    style: PAGE_STYLE,
    title,
  });
}
