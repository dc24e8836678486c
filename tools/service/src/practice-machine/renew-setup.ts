import type { Machine, Model, Thread } from "../model/model.ts";

/** Updates the report on the project that begins a machine's first thread. What was written since stays below it. */
export function renewSetup(
  { threads }: Pick<Model, "threads">,
  { instanceId }: Machine,
  setup: Pick<Thread, "entries" | "status" | "updatedAt">,
): void {
  const thread = threads.find((each) => each.instanceId === instanceId && each.isSetup);
  if (!thread) return;
  const firstRequest = thread.entries.findIndex(({ kind }) => kind === "request");
  if (firstRequest < 0) return void Object.assign(thread, setup);
  // The old time, so that the new entries aren't later than the request below them.
  const { at } = thread.entries[0]!;
  thread.entries.splice(0, firstRequest, ...setup.entries.map((entry) => ({ ...entry, at })));
  const isNews = setup.updatedAt > thread.updatedAt && thread.status !== "working";
  if (isNews) Object.assign(thread, { status: setup.status, updatedAt: setup.updatedAt });
}
