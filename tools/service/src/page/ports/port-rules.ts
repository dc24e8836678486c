/*
 * Shows a project's forwarding rules and edits them. Each control goes through save, which sends
 * the complete settings with one part replaced, so nothing is changed in place here. The form
 * turns its fields into a rule through readRule, and describeRule puts each stored rule into
 * words.
 */
import type { ProjectPortForwardingRule } from "@orvane/port-forwarding/project-port-forwarding-policy";
import { type Child, el } from "../dom.ts";
import type { Actions, MachineSummary, PortRules } from "../state.ts";
import { checkbox } from "./checkbox.ts";

/** Which ports of the machine's project come to localhost, and where. */
export function portRules(machine: MachineSummary, actions: Actions): Child {
  // A project without settings forwards everything: enabled, forwarding by default and with no
  // rules.
  const { enabled = true, defaultAction = "forward", rules = [] } = machine.project.portForwarding ?? {};
  // The change is spread last, so it overrides the values that were current when this was drawn.
  // The result tells the form whether to clear itself.
  const save = (change: Partial<PortRules>) =>
    actions.setPortRules(machine, { enabled, defaultAction, rules, ...change });
  return el(
    "details",
    { class: "port-rules" },
    el("summary", {}, "Configure port forwarding"),
    checkbox("Bring ports to this computer", enabled, (chosen) => save({ enabled: chosen })),
    checkbox("Also ports without a rule", defaultAction === "forward", (chosen) =>
      save({ defaultAction: chosen ? "forward" : "do_not_forward" }),
    ),
    el(
      "ul",
      {},
      rules.map((rule) =>
        el(
          "li",
          { "data-key": rule.id },
          el("span", {}, describeRule(rule)),
          el("button", { onclick: () => save({ rules: rules.filter(({ id }) => id !== rule.id) }) }, "Remove"),
        ),
      ),
    ),
    el(
      "form",
      {
        async onsubmit(event: SubmitEvent) {
          event.preventDefault();
          const form = event.target as HTMLFormElement;
          // The submitter has to be passed, because only then does FormData hold the pressed
          // button's action. Without it, readRule would take "Leave it there" for forwarding.
          const rule = readRule(new FormData(form, event.submitter));
          // Only the first rule that fits a port counts, so a new rule goes before the older ones.
          if (await save({ rules: [rule, ...rules] })) form.reset();
        },
      },
      el("label", {}, "Port", el("input", { name: "remote", placeholder: "3000-3010", required: true })),
      el("label", {}, "On localhost", el("input", { name: "local", placeholder: "The same" })),
      el("button", { name: "action", value: "forward" }, "Bring it here"),
      el("button", { name: "action", value: "do_not_forward" }, "Leave it there"),
    ),
  );
}

function describeRule(rule: ProjectPortForwardingRule): string {
  const { startPort, endPort } = rule.remote;
  const ports = describeSpan(startPort, endPort);
  if (rule.action === "do_not_forward") return `${ports} stays on the machine`;
  const first = rule.localStartPort ?? startPort;
  // The local span is as long as the remote one: 3000-3010 with a local start of 4000 ends at 4000
  // + 3010 - 3000, so it reads localhost:4000-4010.
  return `${ports} is localhost:${describeSpan(first, first + endPort - startPort)}`;
}

function describeSpan(first: number, last: number): string {
  return first === last ? String(first) : `${first}-${last}`;
}

/** Checks nothing: the service refuses invalid ports. */
function readRule(fields: FormData): ProjectPortForwardingRule {
  const read = (name: string) => String(fields.get(name) ?? "").trim();
  // "3000-3010" gives both ends, and "3000" alone gives 3000 for both. Text that isn't a number
  // becomes NaN and is sent as such.
  const [startPort = Number.NaN, endPort = startPort] = read("remote").split("-").map(Number);
  const base = { id: crypto.randomUUID(), remote: { startPort, endPort } };
  if (read("action") === "do_not_forward") return { ...base, action: "do_not_forward" };
  // An empty field becomes null, which describeRule shows as the same port as on the machine.
  return { ...base, action: "forward", localStartPort: read("local") ? Number(read("local")) : null };
}
