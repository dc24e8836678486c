/*
 * Draws the sample site in a machine's browser as a function of the page's state. `browserPane`
 * builds the surroundings with the site's origin and name, and `site` picks the content. Buttons
 * change nothing here: they pass a step to `actions.visitSite`, and the outcome shows at a later
 * drawing.
 */
import { type Child, el } from "../dom.ts";
import type { Actions, MachineSummary, PageState } from "../state.ts";

/** The browser of the selected machine, with a site that people sign in to with a passkey. */
export function browserPane(machine: MachineSummary, state: PageState, actions: Actions): Child {
  const { name, origin } = machine.site;
  return el(
    "section",
    { class: "browser-pane", "aria-label": "Browser" },
    el(
      "header",
      {},
      el("code", {}, origin),
      el(
        "small",
        {},
        `A sample in the browser of ${machine.alias}, to try passkeys. Your project's pages are under Ports.`,
      ),
    ),
    el("div", { class: "site" }, el("h2", {}, name), site(machine, state, actions)),
  );
}

function site(machine: MachineSummary, { clientObjects, overview }: PageState, actions: Actions): Child {
  const { hasPasskey, isWaiting, remark, signedInAs } = machine.site;
  const button = (text: string, step: string, details?: object) =>
    el("button", { "data-key": text, onclick: () => actions.visitSite(machine, step, details) }, text);
  // The order of these checks matters: signing in comes before the machine's power, and only a
  // running machine gets as far as the site's own state.
  if (!overview?.viewer) return el("p", {}, "Sign in to Orvane to use the browser.");
  if (machine.power !== "running") return el("p", {}, `${machine.alias} is asleep.`);
  // Waiting wins over `signedInAs`, so that "Cancel" stays within reach until the wait ends.
  if (isWaiting) {
    return [
      el("p", { role: "status" }, "Waiting for your passkey…"),
      el(
        "p",
        {},
        clientObjects.length === 0
          ? "The desktop client brings it from your computer."
          : "Your computer doesn't ask for it? Passkeys may be off in its settings, under Browser.",
      ),
      button("Cancel", "stopWaiting"),
    ];
  }
  if (signedInAs) return [el("p", {}, `Signed in as ${signedInAs}`), button("Sign out", "signOut")];
  // Without a passkey, `hasPasskey &&` leaves out the sign-in button, and the other one reads
  // "Make a passkey".
  return [
    el("p", { role: "status" }, remark ?? "See the tides of your harbours."),
    hasPasskey && button("Sign in with a passkey", "usePasskey", { operation: "get" }),
    button(hasPasskey ? "Make a new passkey" : "Make a passkey", "usePasskey", { operation: "create" }),
  ];
}
