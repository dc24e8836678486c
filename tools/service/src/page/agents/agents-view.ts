/*
 * Draws the sheet on which the viewer picks coding agents and connects them. The page state says
 * which agents are in use and connected, while a separate state per agent holds the running
 * attempt, its progress and its last failure. Nothing is stored here: clicks and form submissions
 * go out through the two sets of actions, and the result shows at the next drawing. The connection
 * controls appear only when the client has supplied objects to the page.
 */
import type { Thread } from "../../model/model.ts";
import { type Child, el } from "../dom.ts";
import { AGENT_NAMES } from "../format.ts";
import { signInPrompt } from "../sign-in-prompt.ts";
import type { Actions, PageState } from "../state.ts";
import type { AgentActions, AgentState, Method } from "./agent-actions.ts";

type Agent = Thread["agent"];
type Viewer = NonNullable<NonNullable<PageState["overview"]>["viewer"]>;

/**
 * Decides the order on the page and the control for each method: an entry with a secret becomes a
 * password form, one without becomes a plain button. The secret's value is also the property name
 * under which the key goes to the client.
 */
const METHODS: Record<Agent, Method[]> = {
  codex: [
    { method: "browser", label: "Sign in with ChatGPT" },
    { method: "device_code", label: "Use a device code" },
    { method: "api_key", label: "OpenAI API key", secret: "apiKey" },
  ],
  claude: [
    { method: "browser", label: "Sign in with Claude" },
    { method: "manual_token", label: "Claude Code token", secret: "claudeCodeOauthToken" },
    { method: "api_key", label: "Anthropic API key", secret: "anthropicApiKey" },
  ],
};

/** Which coding agents the viewer works with, and how those sign in. */
export function agentsView(
  { clientObjects, overview }: PageState,
  actions: Actions,
  states: Record<Agent, AgentState>,
  steps: AgentActions,
): Child {
  // Undefined until the overview arrives, null when nobody is signed in. The prompt below tests
  // for null exactly, so it doesn't flash up during loading.
  const viewer = overview?.viewer;
  return el(
    "main",
    { class: "sheet" },
    el("header", { class: "title-bar" }, el("h1", { tabindex: -1 }, "Agents")),
    el(
      "div",
      { class: "sheet-content agents" },
      viewer === null && signInPrompt("Sign in to choose the agents that you use."),
      viewer && el("p", {}, "New threads offer the agents that you use."),
      viewer &&
        (["codex", "claude"] as const).map((agent) =>
          el(
            "section",
            { "aria-label": AGENT_NAMES[agent] },
            useAgent(agent, viewer, actions),
            el("p", {}, viewer.connections[agent] ?? "Not connected"),
            clientObjects.length > 0
              ? connection(agent, viewer, states[agent], steps)
              : el("p", { class: "quiet" }, "The desktop client connects it."),
          ),
        ),
    ),
  );
}

function useAgent(agent: Agent, { agents: used }: Viewer, actions: Actions): Child {
  return el(
    "label",
    {},
    el("input", {
      type: "checkbox",
      checked: used.includes(agent),
      // People keep at least one agent.
      disabled: used.length === 1 && used.includes(agent),
      onchange: () =>
        actions.useAgents(used.includes(agent) ? used.filter((other) => other !== agent) : [...used, agent]),
    }),
    el("h2", {}, AGENT_NAMES[agent]),
  );
}

function connection(
  agent: Agent,
  { connections }: Viewer,
  { connecting, failure, progress }: AgentState,
  steps: AgentActions,
): Child {
  // The failure stands outside the choice below, so it shows beside the methods and the person can
  // try again at once. During an attempt, Cancel replaces the methods, which prevents a second
  // start from here.
  return [
    failure && el("p", { class: "failed", role: "alert" }, failure),
    connecting
      ? [
          el("div", { role: "status" }, explain(agent, connecting, progress)),
          el("button", { onclick: () => steps.cancel(agent) }, "Cancel"),
        ]
      : [
          el(
            "div",
            { class: "ways" },
            METHODS[agent].map((method) =>
              method.secret ? secretForm(agent, method, steps) : startButton(agent, method, steps),
            ),
          ),
          connections[agent] && el("button", { onclick: () => steps.disconnect(agent) }, "Disconnect"),
        ],
  ];
}

function explain(agent: Agent, { method }: Method, progress: AgentState["progress"]): Child {
  // Checked before the method, because the code and its address exist only in this event. Until it
  // arrives, a device code attempt shows the “Connecting…” text below.
  if (progress?.type === "codex_device_code") {
    const { userCode, verificationUrl } = progress;
    const link = el("a", { href: verificationUrl, target: "_blank" }, verificationUrl);
    return [
      el("p", {}, "Open ", link, " on any device and enter this code:"),
      el("code", { class: "user-code" }, userCode),
    ];
  }
  if (method !== "browser") {
    return agent === "codex"
      ? "Connecting… The first time this takes a minute: Codex is installed on this computer."
      : "Connecting…";
  }
  // Before the first progress event this is null, and the text stands without a link.
  const link = progress && el("a", { href: progress.loginUrl, target: "_blank" }, "Open the page yourself");
  return el("p", {}, "Waiting for your browser… ", link);
}

function startButton(agent: Agent, method: Method, steps: AgentActions): Child {
  return el("button", { onclick: () => steps.connect(agent, method) }, method.label);
}

function secretForm(agent: Agent, method: Method, steps: AgentActions): Child {
  return el(
    "form",
    {
      // Without preventDefault, the browser would submit the form itself and load the page anew.
      onsubmit: (event: SubmitEvent) => {
        event.preventDefault();
        const form = event.target as HTMLFormElement;
        const { value } = form.elements.namedItem("secret") as HTMLInputElement;
        // Read the value before this reset, which empties the field. After a failed attempt the
        // person has to enter the secret again.
        form.reset();
        void steps.connect(agent, method, value);
      },
    },
    el("input", {
      name: "secret",
      type: "password",
      autocomplete: "off",
      required: true,
      placeholder: method.label,
      "aria-label": method.label,
    }),
    el("button", {}, "Connect"),
  );
}
