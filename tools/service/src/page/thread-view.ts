/*
 * Builds the page's main element from the page state: a title bar, and below it the editor, the
 * log with its composer, the browser pane or the terminal. `threadView` settles which of them
 * show, and its helpers fill them without keeping state of their own. What the person does goes
 * out through `actions`, except typed text, which goes to the draft store first and refills the
 * field whenever the composer is built again. Once a send succeeds, the sent text is cut from both
 * the stored draft and the field on the page.
 */
import type { Thread, ThreadEntry } from "../model/model.ts";
import { canOpenAgentTerminals, type TerminalThread } from "./agent-terminals.ts";
import { arrivedAttachments } from "./attachments/arrived-attachments.ts";
import { attachmentFields } from "./attachments/attachment-fields.ts";
import { type Child, el, slots } from "./dom.ts";
import { readDraft, saveDraft } from "./drafts.ts";
import { AGENT_NAMES, ago, clock, STATUS_TEXTS } from "./format.ts";
import { canShowIde, reloadIde } from "./ide/ide-frame.ts";
import { idePane } from "./ide/ide-pane.ts";
import { browserPane } from "./machine-browser/browser-pane.ts";
import { buildPath } from "./route.ts";
import { type Actions, isTerminalOpen, type MachineSummary, type PageState, selectedMachine } from "./state.ts";

/** One thread as a log of what was asked and done, or the start of a new one. */
export function threadView(state: PageState, actions: Actions): Child {
  const machine = selectedMachine(state);
  // Without a thread in the route, the page is the start of a new one, whatever `state.thread`
  // holds.
  const thread = state.route.thread ? (state.thread ?? null) : null;
  if (state.route.thread && !thread) return missingThread(state);
  const canEdit = machine && state.overview?.viewer && canShowIde();
  const showsIde = canEdit && state.ideOpen;
  const canTalk = findTerminalThread(state) !== null;
  // Visitors get a practice terminal, which says what it is.
  const isVisitor = !state.overview?.viewer;
  // The editor hides both the log and the terminal. A signed-in person's open terminal takes the
  // log's place, unless the layout is "split", which shows both. The visitors' terminal leaves
  // `showsAgent` false, so their log and composer stay whatever the layout.
  const showsTerminal = !showsIde && isTerminalOpen(state) && (canTalk || isVisitor);
  const showsAgent = showsTerminal && canTalk;
  const showsThread = !showsIde && (!showsAgent || state.settings?.defaultLayout === "split");
  const hasTerminal = canTalk || isVisitor || (!thread && canOpenAgentTerminals());
  return el(
    "main",
    { class: `thread-view${showsIde ? " ide" : showsAgent ? (showsThread ? " split" : " agent") : ""}` },
    el(
      "header",
      { class: "title-bar" },
      el("h1", { tabindex: -1 }, thread?.title ?? (machine ? `New thread on ${machine.alias}` : "Workbench")),
      thread && el("small", { class: thread.status }, STATUS_TEXTS[thread.status]),
      thread &&
        machine &&
        el("a", { class: "button", href: `/desktop?box=${encodeURIComponent(machine.alias)}` }, "New thread"),
      // Not in a menu: that would lie over the editor, which would have to hide.
      slots(showsIde && el("button", { onclick: reloadIde, "data-key": "reload" }, "Reload editor")),
      machine && [
        el(
          "button",
          { class: "details-toggle", "aria-expanded": String(state.detailsOpen), onclick: actions.toggleDetails },
          "Details",
        ),
        el("button", { "aria-expanded": String(state.browserOpen), onclick: actions.toggleBrowser }, "Browser"),
        hasTerminal &&
          el("button", { "aria-expanded": String(showsTerminal), onclick: actions.toggleTerminal }, "Terminal"),
      ],
      canEdit && el("button", { "aria-expanded": String(state.ideOpen), onclick: actions.toggleIde }, "Editor"),
    ),
    slots(
      showsIde && idePane(machine, actions),
      showsThread &&
        el(
          "div",
          { class: "log", tabindex: "0", "data-key": thread?.id ?? "new" },
          thread ? log(thread, state, actions) : welcome(machine, state),
        ),
      showsThread && composer(thread, machine, state, actions),
      !showsIde && state.browserOpen && machine && browserPane(machine, state, actions),
    ),
    showsTerminal &&
      el("section", {
        class: "terminal-pane",
        "aria-label": "Terminal",
        "data-foreign": true,
        "data-terminal-image-paste": "true",
        // Not the thread's id alone, which is the log's key: `show` finds elements by their keys.
        "data-key": showsAgent && `terminal-${thread?.id}`,
      }),
  );
}

/** The thread whose agent the terminal shows; null where there is none, or only the practice terminal. */
export function findTerminalThread(state: PageState): TerminalThread | null {
  const machine = selectedMachine(state);
  const thread = state.route.thread ? state.thread : null;
  // A thread that is null or undefined fails the comparison with "codex" as well, so `thread` is
  // set from here on.
  if (!machine || thread?.agent !== "codex" || !state.overview?.viewer || !canOpenAgentTerminals()) return null;
  const { alias, instanceId } = machine;
  return { alias, instanceId, clientThreadId: thread.id, threadTitle: thread.title, codex: thread.codex };
}

/**
 * Tells two cases apart: null means that the thread doesn't exist, undefined that it hasn't
 * arrived yet. In the second case the heading borrows the title from the overview, searching the
 * threads of all machines, and falls back to a text about opening.
 */
function missingThread({ overview, route, thread }: PageState): Child {
  const listed = overview?.machines.flatMap(({ threads }) => threads).find(({ id }) => id === route.thread);
  return el(
    "main",
    { class: "thread-view" },
    el(
      "header",
      { class: "title-bar" },
      el(
        "h1",
        { tabindex: -1 },
        thread === null ? "This thread does not exist" : (listed?.title ?? "Opening the thread…"),
      ),
    ),
    el("div", { class: "log" }, thread === null && el("p", {}, "It was deleted, or belongs to another account.")),
  );
}

/**
 * What is still to come follows the entries: first the line about the working agent, then the
 * queued requests in their order. Their empty `time` elements stand where an entry has its clock
 * time.
 */
function log(thread: Thread, { showsProvenance }: PageState, actions: Actions): Child {
  return [
    thread.entries.map((entry) =>
      el(
        "article",
        { class: `entry ${entry.kind}` },
        el("time", {}, clock(entry.at)),
        el(
          "div",
          {},
          entryContent(entry, actions),
          showsProvenance &&
            el(
              "small",
              { class: "provenance" },
              `${entry.kind} by ${entry.kind === "request" ? "you" : AGENT_NAMES[thread.agent]}`,
            ),
        ),
      ),
    ),
    thread.status === "working" &&
      el("p", { class: "entry busy", role: "status" }, el("time", {}), `${AGENT_NAMES[thread.agent]} is working…`),
    thread.queue?.map(({ text }) => el("p", { class: "entry busy" }, el("time", {}), `Next: ${text}`)),
  ];
}

function entryContent(entry: ThreadEntry, actions: Actions): Child {
  switch (entry.kind) {
    case "request":
      return [describeText(entry.text), arrivedAttachments(entry.attachments)];
    case "answer":
      return describeText(entry.text);
    case "file":
      return [
        entry.name.endsWith(".svg") && el("img", { src: actions.addressOf(entry.storageId), alt: entry.name }),
        el("button", { onclick: () => actions.download(entry) }, `Download ${entry.name}`),
      ];
    case "edit":
      return [
        el("code", {}, entry.path),
        el("span", { class: "added" }, `+${entry.added}`),
        el("span", { class: "removed" }, `−${entry.removed}`),
      ];
    // An exit code of null shows as "runs", 1 as "exit 1", and 0 shows nothing. An empty output
    // gives "No output", also while the command still runs.
    case "command":
      return el(
        "details",
        {},
        el(
          "summary",
          {},
          el("code", {}, entry.command),
          entry.exitCode !== 0 && el("small", {}, entry.exitCode === null ? "runs" : `exit ${entry.exitCode}`),
        ),
        el("pre", {}, entry.output || "No output"),
      );
  }
}

/**
 * Only blank lines split the text: "a\n\nb\nc" becomes two paragraphs, "a" and "b\nc". An empty
 * text still gives one empty paragraph.
 */
function describeText(text: string): Child {
  return text.split("\n\n").map((paragraph) => el("p", {}, paragraph));
}

/**
 * Without a machine, a missing overview means that the service hasn't answered yet, so the offer
 * of a new project waits until there is an overview.
 */
function welcome(machine: MachineSummary | undefined, { overview }: PageState): Child {
  if (!machine && !overview) return el("p", { class: "quiet" }, "Connecting to the service…");
  if (!machine)
    return [
      el("p", { class: "welcome" }, "Agents work on machines, each with a project of yours."),
      el("a", { class: "button primary", href: buildPath({ view: "new-project" }) }, "New project"),
    ];
  const { alias, project, threads } = machine;
  return [
    el(
      "p",
      { class: "welcome" },
      `Say what should change in ${project.name}. An agent does it on this machine, on the branch ${project.branch}, and keeps its log here.`,
    ),
    threads.length > 0 && el("h2", {}, `Earlier on ${alias}`),
    threads.map(({ id, title, agent, status, updatedAt }) =>
      el(
        "a",
        { class: "earlier", href: buildPath({ box: alias, thread: id }), "data-key": id },
        el("span", {}, title),
        el("small", {}, AGENT_NAMES[agent]),
        status === "ready" ? el("small", {}, ago(updatedAt)) : el("small", { class: status }, STATUS_TEXTS[status]),
      ),
    ),
  ];
}

/**
 * The draft key ties the parts together: the stored draft, the attachments, the field's `data-key`
 * and the check for a running send all use it. A new thread has no id yet, so its draft belongs to
 * the machine's `instanceId`.
 */
function composer(
  thread: Thread | null,
  machine: MachineSummary | undefined,
  state: PageState,
  actions: Actions,
): Child {
  if (!machine) return null;
  // The visitors' sample workspace has threads with the same ids as people's own.
  const draftKey = state.overview?.viewer ? (thread?.id ?? machine.instanceId) : "visitor";
  const attachments = attachmentFields(draftKey, state, actions);
  const canSend = state.overview?.viewer != null;
  const submit = async (form: HTMLFormElement, isOtherWay = false) => {
    const input = form.elements.namedItem("text") as HTMLTextAreaElement;
    // Only the start of a new thread has this select. In an open thread `namedItem` gives null.
    const agent = (form.elements.namedItem("agent") as HTMLSelectElement | null)?.value;
    const text = input.value;
    // Whitespace alone counts as empty, but the text is sent untrimmed, because `takeFromDraft`
    // compares it with the beginning of the draft.
    if (text.trim() === "") return input.focus();
    // Offline, the text would wait in memory, and be lost with the page without a trace.
    if (!attachments.areReady || !state.online) return;
    // With the mode "steer", Enter sends with `waits` false and Ctrl+Enter or Cmd+Enter with true.
    // With another mode, or before the settings are there, it is the reverse. A new thread has
    // nothing to wait for, so it starts out like "steer".
    const isQueued = thread !== null && state.settings?.[thread.agent].followUpMode !== "steer";
    const sent = await actions.send(text, agent === "claude" ? "claude" : "codex", { waits: isQueued !== isOtherWay });
    // The draft is cut only after a successful send, so a failed one leaves the text in place.
    if (sent) takeFromDraft(draftKey, text);
  };
  const field = el("textarea", {
    name: "text",
    rows: 2,
    "data-key": draftKey,
    "aria-label": thread ? "Reply" : "Request",
    placeholder: canSend ? (thread ? "Reply…" : "What should be done?") : "Sign in to write to the agents",
    disabled: !canSend,
    oninput: (event: Event) => saveDraft(draftKey, (event.target as HTMLTextAreaElement).value),
    onkeydown: (event: KeyboardEvent) => {
      // Shift+Enter keeps its line break, and while an input method is composing, Enter only
      // confirms the characters.
      if (event.key !== "Enter" || event.shiftKey || event.isComposing) return;
      event.preventDefault();
      void submit((event.target as HTMLTextAreaElement).form!, event.ctrlKey || event.metaKey);
    },
  }) as HTMLTextAreaElement;
  // A textarea has no `value` attribute, so the draft goes in through the property.
  field.value = readDraft(draftKey);
  return el(
    "form",
    {
      class: "composer",
      "data-desktop-composer": true,
      ...attachments.handlers,
      // Without `preventDefault`, the browser would submit the form itself and load a new page.
      // The button sends the usual way, as plain Enter does.
      onsubmit: (event: SubmitEvent) => {
        event.preventDefault();
        void submit(event.target as HTMLFormElement);
      },
    },
    field,
    attachments.list,
    el(
      "footer",
      {},
      thread
        ? el("small", {}, `${AGENT_NAMES[thread.agent]} on ${machine.alias}`)
        : el(
            "select",
            { name: "agent", "aria-label": "Agent" },
            (state.overview?.viewer?.agents ?? (["codex", "claude"] as const)).map((agent) =>
              el("option", { value: agent }, AGENT_NAMES[agent]),
            ),
          ),
      attachments.buttons,
      el(
        "button",
        { class: "primary", disabled: !canSend || !attachments.areReady || state.sending.includes(draftKey) },
        thread ? "Send" : "Start",
      ),
    ),
  );
}

/** Removes the sent text from the draft, but not what the person has typed since. */
function takeFromDraft(draftKey: string, sent: string): void {
  const draft = readDraft(draftKey);
  // If the person changed the beginning while the text was being sent, there is no telling what to
  // cut, so the whole draft stays.
  if (!draft.startsWith(sent)) return;
  // After sending "Fix it", a draft of "Fix it\nAdd tests" leaves "\nAdd tests", and an unchanged
  // draft leaves an empty one.
  const rest = draft.slice(sent.length);
  saveDraft(draftKey, rest);
  // The person may have left the thread and come back, which makes a new field.
  const field = document.querySelector<HTMLTextAreaElement>(`.composer [data-key="${CSS.escape(draftKey)}"]`);
  // On another thread's page there is no such field. The saved draft is then enough, as the next
  // composer for this key reads it.
  if (!field) return;
  // Setting `value` from code fires no `input` event, so this doesn't save the draft. That is why
  // it is saved separately above.
  field.value = rest;
  // The browser limits the position to the log's real end.
  document.querySelector(".log")?.scrollTo(0, Number.MAX_SAFE_INTEGER);
}
