// biome-ignore lint/suspicious/noExplicitAny: any operation fits here; each table entry states its own.
type Operation = (...args: any[]) => any;

const standIns = new WeakSet<object>();

/** An operation that fails with this message in a client without its component. */
export function missing<Call extends Operation>(message: string): Call {
  const standIn: Operation = () => {
    throw new Error(message);
  };
  standIns.add(standIn);
  return standIn as Call;
}

/** Whether there is a component behind an operation that is otherwise missing. */
export function isSupplied(operation: object): boolean {
  return !standIns.has(operation);
}

/** An operation that gives this harmless answer in a client without its component. */
export function answering<Call extends Operation>(answer: Awaited<ReturnType<Call>>): Call {
  return (() => answer) as Call;
}

/**
 * Completes a component that is built in part. The operations that it doesn't have yet are named, so that a misspelt one
 * doesn't pass for one of them.
 */
export function builtInPart<Whole extends object, Built extends object, Lack extends Exclude<keyof Whole, keyof Built>>(
  standIn: Whole,
  built: Built,
  lacks: readonly Lack[],
): Built & Pick<Whole, Lack> {
  const missing = lacks.map((operation) => [operation, standIn[operation]]);
  return { ...Object.fromEntries(missing), ...built };
}
