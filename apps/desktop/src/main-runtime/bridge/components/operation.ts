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
