// biome-ignore lint/suspicious/noExplicitAny: must fit every operation; each one declares its own types.
type Operation = (...args: any[]) => any;

/** The stand-in for an operation whose component the client lacks: fails with this message. */
export function missing<Call extends Operation>(message: string): Call {
  const standIn: Operation = () => {
    throw new Error(message);
  };
  return standIn as Call;
}

/** The stand-in for an operation whose component the client lacks: returns this harmless answer. */
export function answering<Call extends Operation>(answer: Awaited<ReturnType<Call>>): Call {
  return (() => answer) as Call;
}
