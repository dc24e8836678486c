/*
 * Builds the checkout page from the URL alone: `stripe_return=1` selects the thank-you text, and
 * the Confirm link opens the same path with that parameter set.
 */
import { type Child, el } from "./dom.ts";

/** The billing checkout, which the desktop client shows in a window of its own. */
export function checkoutView(url: URL): Child {
  const paid = url.searchParams.get("stripe_return") === "1";
  // Skips the leading "#": "#payload=abc" gives "abc". Without a payload this is null, and no
  // `pre` is made.
  const payload = new URLSearchParams(url.hash.slice(1)).get("payload");
  return el(
    "main",
    { class: "sign-in" },
    el("h1", {}, paid ? "Thank you" : "Start your trial"),
    el(
      "p",
      {},
      paid
        ? "This was practice: nothing is charged, and your plan stays as it is. You can close this window."
        : "Fourteen days with all machine sizes. Nothing is charged before.",
    ),
    payload && el("pre", {}, payload),
    !paid &&
      el("a", { class: "button primary", href: `${url.pathname}?stripe_return=1`, "data-reload": true }, "Confirm"),
  );
}
