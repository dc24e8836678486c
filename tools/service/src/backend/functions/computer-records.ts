import type { Computer, ComputerAccess, ComputerRequest, Thread } from "../../model/model.ts";
import {
  BackendError,
  type CallContext,
  type FunctionArguments,
  findMachine,
  requireViewer,
} from "../backend-function.ts";

export function accessOf({ model }: CallContext, accountId: string): ComputerAccess {
  model.computerAccess[accountId] ??= { settings: {}, phone: null, phonePairing: null };
  return model.computerAccess[accountId];
}

/** The one that the viewer's agents turn to. */
export function findActiveComputer(context: CallContext): Computer | undefined {
  const viewer = requireViewer(context);
  return context.model.computers.find(({ isActive, ownerId }) => isActive && ownerId === viewer.id);
}

export function requireComputer(context: CallContext, { computerId }: FunctionArguments): Computer {
  const viewer = requireViewer(context);
  const computer = context.model.computers.find((each) => each.computerId === computerId && each.ownerId === viewer.id);
  if (!computer) throw new BackendError("This computer is not registered.");
  return computer;
}

/** A pending request that ends before anything has run. */
export function endPending(requests: readonly ComputerRequest[], kind: string, reason: string | null = null): void {
  for (const request of requests) {
    if (request.status === "pending")
      Object.assign(request, { status: "ended", outcome: { kind, reason, result: null } });
  }
}

/** The thread whose agent asks, and the machine that it works on. */
export function findSource(context: CallContext, threadId: unknown) {
  const thread = context.model.threads.find(({ id }) => id === threadId);
  const machine = thread && findMachine(context, thread.instanceId);
  return machine ? { thread: thread as Thread, machine } : null;
}

/** What holds for a machine's requests: its own setting, else its project's. */
export function findSetting(
  context: CallContext,
  { instanceId, project }: { instanceId: string; project: { id: string } },
) {
  for (const [source, id] of [
    ["forgebay", instanceId],
    ["project", project.id],
  ] as const) {
    const setting = findOwnSetting(context, source, id);
    if (setting) return { level: setting.choice, source, endsAt: setting.endsAt };
  }
  return { level: "ask", source: null, endsAt: null };
}

/** What was set for this very forgebay or project, as long as it holds. */
export function findOwnSetting(context: CallContext, scope: string, id: string) {
  const setting = accessOf(context, requireViewer(context).id).settings[`${scope}:${id}`];
  return setting && (setting.endsAt === null || context.now < setting.endsAt) ? setting : null;
}
