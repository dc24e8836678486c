// biome-ignore lint/suspicious/noExplicitAny: any operation fits here; each table entry states its own.
type Operation = (...args: any[]) => any;

/** An operation that fails with this message in a client without its component. */
export function missing<Call extends Operation>(message: string): Call {
  const standIn: Operation = () => {
    throw new Error(message);
  };
  return standIn as Call;
}

/** An operation that gives this harmless answer in a client without its component. */
export function answering<Call extends Operation>(answer: Awaited<ReturnType<Call>>): Call {
  return (() => answer) as Call;
}
