/*
 * Serves the workbench page: it describes the workspace and changes its machines, threads and port
 * rules. The queries go through findWorkspace, which gives visitors without an account a fixed
 * sample and everyone else their own machines. The mutations change the shared model directly and
 * look up the machine first. Sending a message also wakes its machine, and stopping processes sets
 * ports aside until the machine is next started.
 */
import { randomUUID } from "node:crypto";
import { homedir } from "node:os";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { isFilledText } from "@orvane/forgebay-core/read-value";
import {
  normalizeProjectPortForwardingSettings,
  type ProjectPortForwardingPolicyError,
  type ProjectPortForwardingSettings,
} from "@orvane/port-forwarding/project-port-forwarding-policy";
import { isBoolean, isOneOf, optional } from "../../find-mismatch.ts";
import type { Account, Machine, Model, Thread, ThreadAttachment } from "../../model/model.ts";
import { createSampleModel } from "../../model/sample-model.ts";
import {
  BackendError,
  type BackendFunctions,
  type CallContext,
  type FunctionArguments,
  findMachine,
  mutation,
  query,
  requireMachine,
  requireViewer,
} from "../backend-function.ts";
import { describeConnections } from "./agent-credentials.ts";
import { describeComputerAccess } from "./computer-requests.ts";
import { describeMcpServers } from "./mcp-servers.ts";
import { describeOutsideAccounts } from "./outside-accounts.ts";
import { describePracticeSite } from "./practice-site.ts";

const MACHINE = { instanceId: isFilledText };
const MESSAGE = { text: isFilledText, attachments: optional(Array.isArray) };
const PORT_RULES = { ...MACHINE, enabled: isBoolean, defaultAction: isFilledText, rules: Array.isArray };

/** Messages for port rules that are refused. */
const PORT_RULE_FAULTS: Partial<Record<ProjectPortForwardingPolicyError["code"], string>> = {
  invalid_port: "Ports are numbers from 1 to 65535.",
  invalid_span: "The first port must not be above the last.",
  invalid_translation: "localhost has no ports above 65535.",
};

/** Shown to visitors without an account, who don't see what people have added to their own workspaces. */
const SAMPLE = createSampleModel();

/** The functions that the workbench page calls. */
export const workbenchFunctions: BackendFunctions = {
  "workbench:overview": query({}, (context) => {
    const { machines, model } = findWorkspace(context);
    // Threads are listed with the latest change first. The sort works on the new array that filter
    // returns, so the model keeps its own order.
    return {
      homeDir: homedir(),
      viewer: context.account && describeViewer(context, context.account),
      machines: machines.map((machine) => ({
        ...describeMachine(machine),
        grantScope: machine.grantScope ?? "viewer",
        site: describePracticeSite(model, machine),
        threads: model.threads
          .filter((thread) => thread.instanceId === machine.instanceId)
          .sort((a, b) => b.updatedAt - a.updatedAt)
          .map(({ id, title, agent, status, updatedAt }) => ({ id, title, agent, status, updatedAt })),
      })),
    };
  }),

  "workbench:thread": query({ threadId: isFilledText }, (context, { threadId }) => {
    const { machines, model } = findWorkspace(context);
    const thread = model.threads.find(({ id }) => id === threadId);
    // A thread is returned only if its machine belongs to the workspace. For an unknown id, the
    // machine id is undefined and matches nothing, so the answer is null as well.
    return machines.some(({ instanceId }) => instanceId === thread?.instanceId) ? thread : null;
  }),

  "workbench:startThread": mutation({ ...MACHINE, ...MESSAGE, agent: isOneOf("claude", "codex") }, (context, args) => {
    const machine = requireMachine(context, args);
    const text = args.text.trim();
    // The text is already trimmed, so its first line is not blank and can serve as the title.
    const [line = ""] = text.split("\n");
    // A first line of up to 60 characters is kept whole. One of 61 is cut to 59 plus an ellipsis,
    // which makes 60 again. Attachments are looked up while this object is built, so a missing one
    // throws before the thread is stored or the machine woken.
    const thread: Thread = {
      id: `th_${randomUUID().slice(0, 8)}`,
      instanceId: machine.instanceId,
      title: line.length > 60 ? `${line.slice(0, 59)}…` : line,
      agent: args.agent,
      status: "working",
      updatedAt: context.now,
      entries: [{ kind: "request", at: context.now, text, attachments: findAttachments(context, args) }],
    };
    context.model.threads.push(thread);
    machine.power = "running";
    return { threadId: thread.id };
  }),

  /** Starts a thread for work in a terminal, or reuses one that is still empty. */
  "workbench:startTerminal": mutation(MACHINE, (context, args) => {
    const { instanceId } = requireMachine(context, args);
    const { threads } = context.model;
    // A thread with a codex value counts as used even when it has no entries.
    const isUnused = (each: Thread) => each.instanceId === instanceId && each.entries.length === 0 && !each.codex;
    const unused = threads.find(isUnused);
    const id = unused?.id ?? `th_${randomUUID().slice(0, 8)}`;
    const thread = { id, instanceId, title: "Terminal", agent: "codex", status: "ready", entries: [] } as const;
    // The entries are given again because "as const" makes the list above read-only, and a stored
    // thread needs a list of its own that can grow. A reused thread keeps its old time of change.
    if (!unused) threads.push({ ...thread, entries: [], updatedAt: context.now });
    return { threadId: id };
  }),

  "workbench:send": mutation({ ...MESSAGE, threadId: isFilledText, waits: optional(isBoolean) }, (context, args) => {
    const thread = context.model.threads.find(({ id }) => id === args.threadId);
    // An unknown thread and a thread whose machine can't be found lead to the same error.
    const machine = thread && findMachine(context, thread.instanceId);
    if (!machine) throw new BackendError("This thread no longer exists.");
    const text = args.text.trim();
    const request = { kind: "request", at: context.now, text, attachments: findAttachments(context, args) } as const;
    // A message that may wait is queued while the agent is working and leaves the entries and the
    // time of change alone. Without waits, the message joins the entries at once, even in the
    // middle of work.
    if (args.waits && thread.status === "working") {
      thread.queue = [...(thread.queue ?? []), request];
      return null;
    }
    thread.entries.push(request);
    thread.status = "working";
    thread.updatedAt = context.now;
    machine.power = "running";
    return null;
  }),

  "workbench:setPower": mutation({ ...MACHINE, power: isOneOf("running", "sleeping") }, (context, args) => {
    const machine = requireMachine(context, args);
    machine.power = args.power;
    // Brings back the ports that stopProcesses set aside. The list is deleted afterwards, or the
    // next start would add the same ports again. Putting the machine to sleep leaves the list
    // untouched.
    if (args.power === "running" && machine.stoppedPorts) {
      machine.ports.push(...machine.stoppedPorts);
      delete machine.stoppedPorts;
    }
    return null;
  }),

  "workbench:setPortRules": mutation(PORT_RULES, (context, args) => {
    const { project } = requireMachine(context, args);
    const { defaultAction, enabled, rules } = args;
    // Counts up with each accepted change: the first settings of a project get revision 1, and
    // those after revision 4 get 5.
    const configurationRevision = (project.portForwarding?.configurationRevision ?? 0) + 1;
    let portForwarding: ProjectPortForwardingSettings;
    try {
      // Throws if a rule is invalid. That happens before any machine is touched, so refused rules
      // leave the old settings and their revision in place.
      portForwarding = normalizeProjectPortForwardingSettings({ configurationRevision, enabled, defaultAction, rules });
    } catch (error) {
      const { code } = error as ProjectPortForwardingPolicyError;
      // Faults without a message of their own here are reported in the error's own words.
      throw new BackendError(PORT_RULE_FAULTS[code] ?? errorMessage(error));
    }
    // Port rules belong to the project, so the other machines with the same project id get them
    // too, not just the one named in the call.
    for (const machine of context.model.machines) {
      if (machine.project.id === project.id) machine.project.portForwarding = portForwarding;
    }
    return null;
  }),

  "workbench:stopProcesses": mutation(MACHINE, (context, args) => {
    const machine = requireMachine(context, args);
    machine.stopsAgents = true;
    // Must run before the next line, which drops these ports from the machine. A second stop keeps
    // the first list: by then only internal ports may be left, and filtering again would replace
    // the list with an empty one.
    machine.stoppedPorts ??= machine.ports.filter(({ internal }) => !internal);
    machine.ports = machine.ports.filter(({ internal }) => internal);
    for (const thread of context.model.threads) {
      // Threads that are not working have nothing to interrupt and keep their status and entries.
      if (thread.instanceId !== machine.instanceId || thread.status !== "working") continue;
      thread.entries.push({ kind: "answer", at: context.now, text: "I was stopped. Shall I go on?" });
      thread.status = "waiting";
    }
    return null;
  }),

  "workbench:deleteMachine": mutation(MACHINE, (context, args) => {
    const { instanceId } = requireMachine(context, args);
    const { model } = context;
    model.machines = model.machines.filter((machine) => machine.instanceId !== instanceId);
    // The machine's threads go with it. Left behind, they would stay in the model although
    // workbench:thread no longer returns them.
    model.threads = model.threads.filter((thread) => thread.instanceId !== instanceId);
    return null;
  }),
};

/** Finds a message's attachments by their transfer ids. All of them must have arrived. */
function findAttachments(context: CallContext, { attachments = [] }: FunctionArguments): ThreadAttachment[] {
  const { id: ownerId } = requireViewer(context);
  const missing: unknown[] = [];
  // Each id yields one attachment or none, in the order given. Ids that fail are collected instead
  // of throwing at once, so the error names all of them together.
  const found = (attachments as unknown[]).flatMap((transferId) => {
    const upload = context.model.uploads.find((each) => each.sessionId === transferId && each.ownerId === ownerId);
    // An upload without a file name does not count as an attachment, even when it is complete.
    if (upload?.fileName && upload.isComplete) {
      return { name: upload.fileName, sizeBytes: upload.sizeBytes, sha256: upload.sha256 };
    }
    missing.push(transferId);
    return [];
  });
  if (missing.length > 0) throw new BackendError("An attachment has not arrived.", { missing });
  return found;
}

function findWorkspace(context: CallContext): { machines: Machine[]; model: Model } {
  // The sample is created once when the module loads and is the same for all visitors. It takes
  // the place of the model too, so threads are also looked up in the sample.
  if (!context.account) return { machines: SAMPLE.machines, model: SAMPLE };
  const { id } = requireViewer(context);
  return { machines: context.model.machines.filter(({ ownerId }) => ownerId === id), model: context.model };
}

/** Both agents count as used until the person has chosen. */
function describeViewer(context: CallContext, account: Account) {
  const { name, email, agents } = account;
  // The defaults replace only undefined, so a stored false stays false. With usesCodex false and
  // no choice for Claude Code, the list is just "claude".
  const { usesCodex = true, usesClaudeCode = true } = agents;
  return {
    name,
    email,
    agents: [...(usesCodex ? ["codex"] : []), ...(usesClaudeCode ? ["claude"] : [])],
    connections: describeConnections(context),
    outsideAccounts: describeOutsideAccounts(context),
    mcpServers: describeMcpServers(context),
    computerAccess: describeComputerAccess(context, account),
  };
}

/**
 * Names the fields one by one so that the machine's internal state, such as the ports set aside,
 * does not reach the page. A new field has to be added here before the page can see it.
 */
function describeMachine({ instanceId, alias, provider, providerInstanceId, power, size, project, ports }: Machine) {
  return { instanceId, alias, provider, providerInstanceId, power, size, project, ports };
}
