/*
 * Draws the page on which people connect AWS, Google Cloud and MCP servers. Both kinds of entry go
 * through `connection`, which reads the state of a sign-in by its id and shows a button, a waiting
 * text or the last failure. Submitting a form calls an action; the view itself keeps no state.
 */
import { type Child, el } from "../dom.ts";
import { AGENT_NAMES } from "../format.ts";
import { signInPrompt } from "../sign-in-prompt.ts";
import type { PageState } from "../state.ts";
import { AWS_REGIONS } from "./aws-regions.ts";
import type { ConnectionActions } from "./connection-actions.ts";

type Viewer = NonNullable<NonNullable<PageState["overview"]>["viewer"]>;

/** The person's accounts and servers elsewhere that their agents may use. */
export function connectionsView({ clientObjects, overview }: PageState, actions: ConnectionActions): Child {
  // Null and undefined differ here: null brings up the sign-in prompt, while undefined, as when
  // there is no overview yet, shows neither the prompt nor the accounts.
  const viewer = overview?.viewer;
  return el(
    "main",
    { class: "sheet" },
    el("header", { class: "title-bar" }, el("h1", { tabindex: -1 }, "Connections")),
    el(
      "div",
      { class: "sheet-content connections" },
      viewer === null && signInPrompt("Sign in to connect your accounts."),
      viewer && el("p", {}, "Your agents work with these accounts and servers."),
      clientObjects.length === 0 && el("p", { class: "quiet" }, "The desktop client connects them."),
      viewer && clientObjects.length > 0 && [accounts(viewer, actions), mcpServers(viewer, actions)],
    ),
  );
}

function accounts({ outsideAccounts: { aws, googleCloud } }: Viewer, actions: ConnectionActions): Child {
  // The options have no `value`, so the form submits their text. The first one, "us-east-1", is
  // chosen until the person picks another.
  const region = el(
    "select",
    { name: "region", "aria-label": "Region" },
    AWS_REGIONS.map((name) => el("option", {}, name)),
  );
  return [
    section(
      "AWS",
      el("p", {}, aws ?? "Not connected"),
      connection("aws", actions, { lead: region, verb: aws ? "Connect again" : "Connect" }, (form) =>
        actions.connectAccount("aws", { region: String(form.get("region")) }),
      ),
    ),
    section(
      "Google Cloud",
      el("p", {}, googleCloud ?? "Not connected"),
      connection("googleCloud", actions, { verb: googleCloud ? "Connect again" : "Connect" }, () =>
        actions.connectAccount("googleCloud", {}),
      ),
    ),
  ];
}

function mcpServers({ mcpServers: servers }: Viewer, actions: ConnectionActions): Child {
  return servers.map(({ agents, connectionId, name, url }) =>
    section(
      name,
      el("p", { class: "quiet" }, url),
      (["codex", "claude"] as const).map((agent) => {
        // The empty verb leaves a space at the end of the button's text, which `trim` removes
        // below.
        const [lead, verb] = agents.includes(agent) ? ["is signed in", "again"] : ["is not signed in", ""];
        // This id must be put together as in `createConnections`, for example
        // "connection_1:codex". Otherwise the form would not show its sign-in's progress or
        // failure.
        return connection(
          `${connectionId}:${agent}`,
          actions,
          {
            lead: el("span", {}, `${AGENT_NAMES[agent]} ${lead}`),
            verb: `Sign in ${AGENT_NAMES[agent]} ${verb}`.trim(),
          },
          () => actions.connectMcpServer({ agent, connectionId }),
        );
      }),
    ),
  );
}

function section(name: string, ...content: Child[]): Child {
  return el("section", { "aria-label": name, "data-key": name }, el("h2", {}, name), content);
}

/**
 * A sign-in's form, with its last failure above it. The keys contain the id because a server's
 * section holds one form for each of two agents, and `show` must not turn one into the other.
 */
function connection(
  id: string,
  actions: ConnectionActions,
  { lead, verb }: { lead?: Child; verb: string },
  connect: (form: FormData) => void,
): Child {
  const { connecting, failure } = actions.read(id);
  return [
    failure && el("p", { class: "failed", role: "alert", "data-key": `${id}-failure` }, failure),
    el(
      "form",
      {
        "data-key": `${id}-form`,
        onsubmit: (event: SubmitEvent) => {
          // Without this, the browser would submit the form itself and load a page.
          event.preventDefault();
          // Reads the fields at the time of the submit, so the region is the one chosen last.
          connect(new FormData(event.target as HTMLFormElement));
        },
      },
      lead,
      connecting
        ? [
            // Stands where the button was, so that the second click of a double click doesn't press "Cancel".
            el("span", { role: "status" }, "Waiting for your browser…"),
            el("button", { type: "button", "data-key": "cancel", onclick: () => actions.cancel(id) }, "Cancel"),
          ]
        : el("button", {}, verb),
    ),
  ];
}
