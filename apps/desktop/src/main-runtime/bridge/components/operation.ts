// biome-ignore lint/suspicious/noExplicitAny: any operation fits here; each table entry states its own.
type AnyCall = (...args: any[]) => any;

/** Compared as a method is, so that a component may ask for more than the bridge promises to send. */
export type Operation<Call extends AnyCall> = { operation(...args: Parameters<Call>): ReturnType<Call> }["operation"];

const standIns = new WeakSet<object>();

/** An operation that fails with this message in a client without its component. */
export function missing<Call extends AnyCall>(message: string): Operation<Call> {
  const standIn = () => {
    throw new Error(message);
  };
  standIns.add(standIn);
  return standIn;
}

/** Whether there is a component behind an operation that is otherwise missing. */
export function isSupplied(operation: object): boolean {
  return !standIns.has(operation);
}

/** An operation that gives this harmless answer in a client without its component. */
export function answering<Call extends AnyCall>(answer: Awaited<ReturnType<Call>>): Operation<Call> {
  return () => answer;
}
