import type { FunctionKind } from "./backend/backend-function.ts";

/** A request, a connection or data from the client, as a part of the service received it. */
export type ServiceEvent =
  | { kind: "page-request"; url: string }
  | { kind: "control-plane-request"; path: string; clientVersion: string | null }
  /** Each step of the model is a request of its own. */
  | { kind: "codex-request"; answerFields: string[] }
  | { kind: "backend-call"; functionKind: FunctionKind; name: string; args: Record<string, unknown> }
  | { kind: "stored-part"; uploadId: string; partNumber: number }
  | { kind: "machine-connection"; alias: string; audience: "exec" | "session" }
  | { kind: "crash-report"; type: string; payload: unknown };

type EventOf<K extends ServiceEvent["kind"]> = Extract<ServiceEvent, { kind: K }>;

export interface EventLog {
  readonly events: readonly ServiceEvent[];
  add(event: ServiceEvent): void;
  /** The first matching event since the start or the last `clear`, as soon as there is one. */
  waitFor<K extends ServiceEvent["kind"]>(kind: K, matches?: (event: EventOf<K>) => boolean): Promise<EventOf<K>>;
  clear(): void;
}

const KEPT_EVENTS = 2_000;

export function createEventLog(): EventLog {
  const events: ServiceEvent[] = [];
  const waiting = new Set<(event: ServiceEvent) => void>();

  return {
    events,
    add(event) {
      events.push(event);
      if (events.length > KEPT_EVENTS) events.shift();
      for (const listener of waiting) listener(event);
    },
    waitFor<K extends ServiceEvent["kind"]>(kind: K, matches: (event: EventOf<K>) => boolean = () => true) {
      const isWanted = (event: ServiceEvent): event is EventOf<K> =>
        event.kind === kind && matches(event as EventOf<K>);
      const known = events.find(isWanted);
      if (known) return Promise.resolve(known);
      return new Promise<EventOf<K>>((resolve) => {
        const listener = (event: ServiceEvent) => {
          if (!isWanted(event)) return;
          waiting.delete(listener);
          resolve(event);
        };
        waiting.add(listener);
      });
    },
    clear: () => void events.splice(0),
  };
}
