/*
 * Offers a form that sends a request to this computer on behalf of one of the account's threads.
 * It gathers the threads of all machines from the overview, and submitting passes the fields to
 * the service's `askComputer`.
 */
import { type Child, el } from "../dom.ts";
import type { PageState } from "../state.ts";
import type { ComputerActions } from "./computer-actions.ts";

/** Asks this computer for something in an agent's name. */
export function requestForm({ overview }: PageState, actions: ComputerActions): Child {
  // Adds the machine's alias to each thread, since the options name both. A missing overview
  // counts as having no threads.
  const threads =
    overview?.machines.flatMap(({ alias, threads }) => threads.map((thread) => ({ ...thread, alias }))) ?? [];
  // A request needs a thread to come from, so without one there is no form.
  if (threads.length === 0) return null;
  return el(
    "form",
    {
      "aria-label": "Ask as an agent",
      onsubmit: (event: SubmitEvent) => {
        event.preventDefault();
        const form = event.target as HTMLFormElement;
        // The controls' names become the argument names, so renaming a control changes the call.
        // All values are text: 30 seconds arrives as "30", and an optional field left blank as "".
        actions.service("askComputer", Object.fromEntries(new FormData(form)));
      },
    },
    el("h2", {}, "Ask as an agent"),
    field(
      "Thread",
      el(
        "select",
        { name: "threadId" },
        threads.map(({ alias, id, title }) => el("option", { value: id, "data-key": id }, `${alias}: ${title}`)),
      ),
    ),
    field(
      "Wants to",
      el(
        "select",
        { name: "operation" },
        el("option", { value: "run" }, "run a command"),
        el("option", { value: "get" }, "copy a file or folder"),
      ),
    ),
    field("Command or path", el("textarea", { name: "text", rows: 3, required: true, spellcheck: "false" })),
    field("In the folder", el("input", { name: "folder", placeholder: "Your home folder" })),
    field("For at most", el("input", { name: "timeoutSeconds", type: "number", min: 1, placeholder: "120 seconds" })),
    field("Because", el("input", { name: "reason" })),
    el("button", { class: "primary" }, "Ask"),
  );
}

function field(name: string, control: Child): Child {
  // The label encloses its control, which ties the two together without an id.
  return el("label", {}, el("span", {}, name), control);
}
