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

/** The computer to which the viewer's agents send their requests. */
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

/** Ends the requests that are still pending. Those that already run go on. */
export function endPending(requests: readonly ComputerRequest[], kind: string, reason: string | null = null): void {
  for (const request of requests) {
    if (request.status === "pending")
      Object.assign(request, { status: "ended", outcome: { kind, reason, result: null } });
  }
}

/** The thread whose agent sends a request, and the thread's machine. Null if one of them is gone. */
export function findSource(context: CallContext, threadId: unknown) {
  const thread = context.model.threads.find(({ id }) => id === threadId);
  const machine = thread && findMachine(context, thread.instanceId);
  return machine ? { thread: thread as Thread, machine } : null;
}

/** The setting for a machine's requests: its own, else its project's. */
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

/** The setting made for exactly this machine or project. Null if there is none, or it has expired. */
export function findOwnSetting(context: CallContext, scope: string, id: string) {
  const setting = accessOf(context, requireViewer(context).id).settings[`${scope}:${id}`];
  return setting && (setting.endsAt === null || context.now < setting.endsAt) ? setting : null;
}
