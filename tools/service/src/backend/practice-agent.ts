import type { Thread, ThreadEntry } from "../model/model.ts";
import type { Store } from "../model/store.ts";

const STEP_MS = 900;

/** Answers what people write in the workbench, since no coding agent runs behind this service. */
export function createPracticeAgent(store: Store): { close(): void } {
  const timers = new Map<string, NodeJS.Timeout>();
  const stopWatching = store.watch(() => {
    for (const thread of store.model.threads) {
      if (thread.status === "working" && thread.entries.at(-1)?.kind === "request" && !timers.has(thread.id)) {
        begin(thread);
      }
    }
  });

  return {
    close() {
      stopWatching();
      for (const timer of timers.values()) clearTimeout(timer);
    },
  };

  function begin(thread: Thread): void {
    const machine = store.model.machines.find(({ instanceId }) => instanceId === thread.instanceId);
    const steps: ThreadEntry[] = [
      {
        kind: "command",
        at: 0,
        command: "git status --short --branch",
        output: `## ${machine?.project.branch ?? "main"}`,
        exitCode: 0,
      },
      {
        kind: "answer",
        at: 0,
        text: "I am the practice agent of the service on this computer: I read your request and looked at the branch, but I change no code. Connect the client to the real service to have the work done.",
      },
    ];
    next();

    function next(): void {
      const timer = setTimeout(() => {
        const step = steps.shift()!;
        if (steps.length > 0) next();
        else timers.delete(thread.id);
        store.change(() => {
          thread.entries.push({ ...step, at: Date.now() });
          thread.updatedAt = Date.now();
          if (steps.length === 0) thread.status = "ready";
        });
      }, STEP_MS);
      timers.set(thread.id, timer.unref());
    }
  }
}
