/*
 * Draws the page on which a person tries out the desktop client's methods. The list of methods
 * sets `chosenMethod` through the actions, the form in `caller` then collects arguments for that
 * method and hands them to `actions.callMethod`, and the answer comes back as `result` in the page
 * state. Beside this, `events` shows what subscriptions have reported. Nothing is kept here
 * between calls: each view is computed from the state that is passed in, and changes go through
 * `Actions`.
 */
import { type Child, el } from "./dom.ts";
import { exampleArguments } from "./example-calls.ts";
import { clock } from "./format.ts";
import { type Actions, type PageState, selectedMachine } from "./state.ts";

/** Methods that take the page's own file objects, which nobody can type. */
const TAKES_FILES = /^desktopAttachments\.(adopt|import)/;

/**
 * Shared by the file input and the textarea, of which only one is shown. The labels refer to the
 * id, and the submit handler finds the field by its name.
 */
const FIELD = { id: "arguments", name: "arguments" };

/** What the desktop client offers to this page: every method to try, and the events as they come. */
export function clientView(state: PageState, actions: Actions): Child {
  const { clientObjects, chosenMethod } = state;
  // `findClientObjects` leaves out objects without methods, so an empty list means that there is
  // nothing to call.
  if (clientObjects.length === 0) {
    return el(
      "main",
      { class: "sheet" },
      el("header", { class: "title-bar" }, el("h1", { tabindex: -1 }, "Desktop")),
      el(
        "p",
        { class: "sheet-content" },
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
      el("h1", { tabindex: -1 }, "Desktop"),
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
            // The full path, such as "desktopShell.openFindBar", identifies a method in the whole
            // view. Its first part also decides which group starts open; the dot in that
            // comparison keeps one object's name from matching a longer name that begins with it.
            const path = `${name}.${method.name}`;
            return el(
              "button",
              {
                class: "plain",
                "aria-pressed": String(path === chosenMethod),
                onclick: () => actions.chooseMethod(path),
              },
              breakable(method.name),
            );
          }),
        ),
      ),
    ),
    caller(state, actions),
    events(state),
  );
}

function caller(state: PageState, actions: Actions): Child {
  const { chosenMethod, result } = state;
  if (!chosenMethod)
    return el(
      "section",
      { class: "caller" },
      el("p", { class: "quiet" }, "All that the client offers to the web application. Choose a method to call it."),
    );
  // Prefills the textarea. An empty example also changes the label to "Takes no arguments",
  // although the field stays there and can be filled in.
  const example = exampleArguments(chosenMethod, {
    machine: selectedMachine(state),
    file: actions.addressOf("file_attempts"),
  });
  return el(
    "section",
    { class: "caller" },
    el(
      "form",
      {
        onsubmit: (event: SubmitEvent) => {
          // Without this, the browser would submit the form itself and leave the page.
          event.preventDefault();
          const field = (event.target as HTMLFormElement).elements.namedItem("arguments") as HTMLInputElement;
          // Only a file input has a `files` list, and that list is truthy even when nothing is
          // chosen, so such a method gets an array, perhaps an empty one. A textarea gives its raw
          // text. `callClientMethod` tells the two forms apart in the same way: it parses text as
          // JSON arguments and passes an array as one argument.
          void actions.callMethod(field.files ? [...field.files] : field.value);
        },
      },
      el("h2", {}, breakable(chosenMethod)),
      TAKES_FILES.test(chosenMethod)
        ? [el("label", { for: "arguments" }, "Files"), el("input", { ...FIELD, type: "file", multiple: true })]
        : [
            el(
              "label",
              { for: "arguments" },
              example ? "Arguments, as JSON separated by commas" : "Takes no arguments",
            ),
            el("textarea", { ...FIELD, rows: 1, spellcheck: "false", "data-key": chosenMethod }, example),
          ],
      el("button", { class: "primary" }, "Call"),
    ),
    result && el("pre", { class: result.failed ? "result failed" : "result", role: "status" }, result.text),
  );
}

/**
 * Relies on every entry having at least one payload, as `latest[0]!` shows. `followClientEvents`
 * ensures this by adding the payload before it lists the entry. `count` can exceed the number of
 * payloads shown, because a repeated payload replaces the previous one and older ones are dropped.
 */
function events({ clientEvents }: PageState): Child {
  return el(
    "section",
    { class: "events", "aria-label": "Events" },
    el("h2", {}, "Events"),
    clientEvents.length === 0 && el("p", { class: "quiet" }, "Nothing has arrived yet."),
    el(
      "ol",
      {},
      clientEvents.map(({ source, count, latest }) =>
        el(
          "li",
          { "data-key": source, title: source },
          el(
            "details",
            {},
            el(
              "summary",
              {},
              el("time", {}, clock(latest[0]!.at, true)),
              el("span", {}, breakable(source)),
              count > 1 && el("small", {}, ` ${count} times`),
            ),
            latest.map(({ id, at, payload }) => [
              latest.length > 1 && el("time", { "data-key": `time-${id}` }, clock(at, true)),
              el("pre", { "data-key": id }, payload.map(describe).join("\n") || "No payload"),
            ]),
          ),
        ),
      ),
    ),
  );
}

/** Allows a line break before each word of a long name. */
function breakable(name: string): Child {
  // The lookahead splits in front of a capital without removing it: "openFindBar" gives "open",
  // "Find" and "Bar", each followed by a possible break.
  return name.split(/(?=[A-Z])/).map((word) => [word, el("wbr")]);
}

export function describe(value: unknown): string {
  // `JSON.stringify(undefined)` returns undefined rather than text, and `join` would turn that
  // into an empty string, so a payload of one undefined value would read "No payload".
  return value === undefined ? "undefined" : JSON.stringify(value, null, 2);
}
