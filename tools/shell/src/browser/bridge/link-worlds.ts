/**
 * Joins a page's own script world with the isolated world of its bridge script. Both see the same DOM, so they exchange
 * events on a detached node. Values are copied; functions and promises are passed as references.
 *
 * Pages get this function as source text, so it uses nothing from outside but globals. The page's side runs first.
 */
export function linkWorlds(side: "bridge" | "page", hello: string): WorldLink {
  type Answer = { value: unknown } | { error: unknown };
  type Note =
    { call: number; args: unknown[] } | { answer: Answer } | { settle: number; outcome: Answer } | { release: number };

  const REFERENCE = "\0reference";
  // Kept until the other side has garbage-collected its references to them. Reference cycles through both worlds stay
  // as long as the document: no garbage collector sees them whole.
  const functions = new Map<number, (...args: unknown[]) => unknown>();
  const promises = new Map<number, (outcome: Answer) => void>();
  const released = new FinalizationRegistry<number>((id) => tell({ release: id }));
  // Functions that came from the other side, with their ids: they go back as the originals.
  const origins = new WeakMap<object, number>();
  let lastId = 0;
  let answer: Answer = { value: undefined };
  let hub: Node | undefined;

  if (side === "bridge") {
    join(document.createComment(""));
    document.dispatchEvent(new MouseEvent(hello, { relatedTarget: hub }));
  } else {
    document.addEventListener(hello, (event) => join((event as MouseEvent).relatedTarget as Node), { once: true });
  }

  return {
    entry: (callee) => functions.set(0, callee),
    call: (...args) => call(0, args),
  };

  function join(node: Node): void {
    hub = node;
    hub.addEventListener(side, (event) => receive((event as CustomEvent<Note | null>).detail));
  }

  function tell(note: Note): void {
    hub?.dispatchEvent(new CustomEvent(side === "page" ? "bridge" : "page", { detail: note }));
  }

  function receive(note: Note | null): void {
    if (!note) answer = { error: new Error("An object could not be cloned.") };
    else if ("answer" in note) answer = note.answer;
    else if ("release" in note) functions.delete(note.release);
    else if ("settle" in note) {
      promises.get(note.settle)?.(note.outcome);
      promises.delete(note.settle);
    } else tell({ answer: run(note) });
  }

  function run({ call, args }: { call: number; args: unknown[] }): Answer {
    try {
      return { value: lower(functions.get(call)?.(...(raise(args) as unknown[]))) };
    } catch (error) {
      return { error: plainError(error) };
    }
  }

  function call(id: number, args: unknown[]): unknown {
    answer = { error: new Error("An object could not be cloned.") };
    tell({ call: id, args: lower(args) as unknown[] });
    const result = answer as Answer;
    answer = { value: undefined };
    if ("error" in result) throw result.error;
    return raise(result.value);
  }

  function lower(value: unknown, known = new Map<object, unknown>()): unknown {
    if (typeof value === "function") {
      const origin = origins.get(value);
      if (origin !== undefined) return { [REFERENCE]: ["yours", origin] };
      functions.set(++lastId, value as () => unknown);
      return { [REFERENCE]: ["function", lastId] };
    }
    if (value === null || typeof value !== "object") return value;
    if (known.has(value)) return known.get(value);
    const kind = Object.prototype.toString.call(value);
    if (kind === "[object Promise]") {
      const id = ++lastId;
      (value as Promise<unknown>).then(
        (result) => tell({ settle: id, outcome: { value: lower(result) } }),
        (error) => tell({ settle: id, outcome: { error: plainError(error) } }),
      );
      return { [REFERENCE]: ["promise", id] };
    }
    if (Array.isArray(value)) {
      const list: unknown[] = [];
      known.set(value, list);
      for (const entry of value) list.push(lower(entry, known));
      return list;
    }
    if (kind !== "[object Object]") return value;
    const record: Record<string, unknown> = {};
    known.set(value, record);
    for (const name of Object.keys(value)) record[name] = lower((value as Record<string, unknown>)[name], known);
    return record;
  }

  function raise(value: unknown, seen = new Set<object>()): unknown {
    if (value === null || typeof value !== "object" || seen.has(value)) return value;
    const record = value as Record<string, unknown>;
    const reference = record[REFERENCE] as [kind: "function" | "promise" | "yours", id: number] | undefined;
    if (reference) return dereference(...reference);
    seen.add(value);
    const kind = Object.prototype.toString.call(value);
    if (kind === "[object Object]" || kind === "[object Array]") {
      for (const name of Object.keys(record)) record[name] = raise(record[name], seen);
    }
    return value;
  }

  function dereference(kind: "function" | "promise" | "yours", id: number): unknown {
    if (kind === "yours") return functions.get(id);
    if (kind === "promise") {
      return new Promise((resolve, reject) => {
        promises.set(id, (outcome) => ("error" in outcome ? reject(outcome.error) : resolve(raise(outcome.value))));
      });
    }
    const stub = (...args: unknown[]) => call(id, args);
    origins.set(stub, id);
    released.register(stub, id);
    return stub;
  }

  /** Errors keep their message and lose what can't be copied. */
  function plainError(error: unknown): Error {
    return new Error(error instanceof Error ? error.message : String(error));
  }
}

export interface WorldLink {
  /** Sets the function that the other side runs with `call`. */
  entry(callee: (...args: unknown[]) => unknown): void;
  call(...args: unknown[]): unknown;
}
