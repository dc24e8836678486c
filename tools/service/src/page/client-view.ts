import { type Child, el } from "./dom.ts";
import { clock } from "./format.ts";
import type { Actions, PageState } from "./state.ts";

/** What the desktop client offers to this page: every method to try, and the events as they come. */
export function clientView(state: PageState, actions: Actions): Child {
  const { clientObjects, chosenMethod } = state;
  if (clientObjects.length === 0) {
    return el(
      "main",
      { class: "client-view empty" },
      el("header", { class: "title-bar" }, el("h1", {}, "Desktop")),
      el(
        "p",
        {},
        "This page runs in an ordinary browser. Open it in the Orvane desktop client to see what the client offers here.",
      ),
    );
  }
  return el(
    "main",
    { class: "client-view" },
    el(
      "header",
      { class: "title-bar" },
      el("h1", {}, "Desktop"),
      el("small", {}, `${clientObjects.reduce((sum, { methods }) => sum + methods.length, 0)} methods`),
    ),
    el(
      "div",
      { class: "methods", role: "group", "aria-label": "Objects and methods" },
      clientObjects.map(({ name, methods }) =>
        el(
          "details",
          { open: chosenMethod?.startsWith(`${name}.`) ?? false, "data-key": name },
          el("summary", {}, name, el("small", {}, String(methods.length))),
          methods.map((method) => {
            const path = `${name}.${method.name}`;
            return el(
              "button",
              {
                class: "plain",
                "aria-pressed": String(path === chosenMethod),
                onclick: () => actions.chooseMethod(path),
              },
              method.name,
            );
          }),
        ),
      ),
    ),
    caller(state, actions),
    events(state),
  );
}

function caller({ chosenMethod, result }: PageState, actions: Actions): Child {
  if (!chosenMethod)
    return el("section", { class: "caller" }, el("p", { class: "quiet" }, "Choose a method to call it."));
  return el(
    "section",
    { class: "caller" },
    el(
      "form",
      {
        onsubmit: (event: SubmitEvent) => {
          event.preventDefault();
          const field = (event.target as HTMLFormElement).elements.namedItem("arguments") as HTMLTextAreaElement;
          void actions.callMethod(field.value);
        },
      },
      el("h2", {}, chosenMethod),
      el("label", { for: "arguments" }, "Arguments, as JSON separated by commas"),
      el("textarea", { id: "arguments", name: "arguments", rows: 5, spellcheck: "false", "data-key": chosenMethod }),
      el("button", { class: "primary" }, "Call"),
    ),
    result && el("pre", { class: result.failed ? "result failed" : "result", role: "status" }, result.text),
  );
}

function events({ clientEvents }: PageState): Child {
  return el(
    "section",
    { class: "events", "aria-label": "Events" },
    el("h2", {}, "Events"),
    clientEvents.length === 0 && el("p", { class: "quiet" }, "Nothing has arrived yet."),
    el(
      "ol",
      {},
      clientEvents.map(({ id, at, source, payload }) =>
        el(
          "li",
          { "data-key": id, title: source },
          el(
            "details",
            {},
            el("summary", {}, el("time", {}, clock(at, true)), el("span", {}, source)),
            el("pre", {}, payload.map(describe).join("\n") || "No payload"),
          ),
        ),
      ),
    ),
  );
}

export function describe(value: unknown): string {
  return value === undefined ? "undefined" : JSON.stringify(value, null, 2);
}
