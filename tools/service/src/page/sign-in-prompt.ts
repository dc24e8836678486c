import { type Child, el } from "./dom.ts";
import { buildPath } from "./route.ts";

/** What a visitor finds in a place that needs an account, and the way to one and back. */
export function signInPrompt(text: string): Child {
  const query = new URLSearchParams({ back: location.pathname });
  return [
    el("p", {}, text),
    el("a", { class: "button primary", href: `${buildPath({ view: "signin" })}?${query}` }, "Sign in"),
  ];
}
