/*
 * Shows the sign-in page, whose wording depends on whether the client offers `desktopAuth`. The
 * button, the cancel button and the address to open by hand follow the progress in `signIn`, which
 * the page's state holds.
 */
import { type Child, el } from "./dom.ts";
import { signalFlag } from "./signal-flags.ts";
import type { Actions, PageState } from "./state.ts";

export function signInView({ signIn, clientObjects, overview }: PageState, actions: Actions): Child {
  // In an ordinary browser the sign-in replaces this page, so "Cancel" is offered only in the
  // client.
  const inClient = clientObjects.some(({ name }) => name === "desktopAuth");
  return el(
    "main",
    { class: "sign-in" },
    el("div", { class: "hoist" }, [..."Orvane"].map(signalFlag)),
    el("h1", { tabindex: -1 }, "Sign in to Orvane"),
    el(
      "p",
      {},
      inClient
        ? "Your browser opens, you choose an account there, and come back here."
        : "You choose an account on the next page and come back here.",
    ),
    el(
      "div",
      { class: "buttons" },
      el(
        "button",
        { class: "primary", disabled: signIn.running, onclick: () => actions.signIn() },
        describeStep(signIn),
      ),
      signIn.running && inClient && el("button", { onclick: actions.cancelSignIn }, "Cancel"),
    ),
    signIn.browserUrl &&
      el(
        "p",
        { class: "quiet" },
        "No browser came up? Open this address yourself: ",
        el("a", { href: signIn.browserUrl, target: "_blank" }, signIn.browserUrl),
      ),
    el("a", { href: "/desktop" }, overview?.viewer ? "Back to the workbench" : "Look at the sample workspace first"),
  );
}

/**
 * Goes from "Continue" through "Connecting to the service…" to "Waiting for your browser…": the
 * address is what tells the last two apart.
 */
function describeStep({ browserUrl, running }: PageState["signIn"]): string {
  if (!running) return "Continue";
  return browserUrl ? "Waiting for your browser…" : "Connecting to the service…";
}
