import { buildQuestionPage } from "../../question-windows/build-question-page.ts";
import { type Markup, markup } from "./markup.ts";
import { PAGE_STYLE } from "./page-style.ts";

/** The buttons do nothing before `CLICK_SETUP_SCRIPT` has run. */
export function buildDocument({
  body,
  dark,
  frameless = false,
  mainClass = "",
  title,
}: {
  body: Markup;
  dark: boolean;
  frameless?: boolean;
  mainClass?: string;
  title: string;
}): string {
  return buildQuestionPage({
    body: markup`<main class="${mainClass}">${body}</main>`.html,
    bodyClass: frameless ? "arming frameless" : "arming",
    dark,
    style: PAGE_STYLE,
    title,
  });
}
