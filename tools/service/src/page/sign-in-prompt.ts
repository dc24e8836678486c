import { type Child, el } from "./dom.ts";
import { buildPath } from "./route.ts";

/** Tells visitors that they need an account here. The link leads to the sign-in, and from there back. */
export function signInPrompt(text: string): Child {
  const query = new URLSearchParams({ back: location.pathname });
  return [
    el("p", {}, text),
    el("a", { class: "button primary", href: `${buildPath({ view: "signin" })}?${query}` }, "Sign in"),
  ];
}
