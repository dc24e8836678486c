/**
 * The four kinds of channel between a page and the main process. A channel is defined once, by one of the
 * functions below; the page bridge, the main process and the compiler read it from there.
 */
export type Channel = PageRequest | PageMessage | PageQuestion | PageEvent;

// biome-ignore lint/suspicious/noExplicitAny: must fit every call; each channel declares its own arguments.
type Call = (...args: any[]) => unknown;

/** The page sends arguments and awaits the answer, or the handler's error. */
export interface PageRequest<Signature extends Call = Call> {
  readonly kind: "request";
  readonly channel: string;
  /** How many arguments are sent. Further ones are left out. */
  readonly takes: number;
  /** For the compiler only. */
  readonly signature?: Signature;
}

/** The page sends arguments and doesn't wait for an answer. */
export interface PageMessage<Signature extends Call = Call> {
  readonly kind: "message";
  readonly channel: string;
  readonly takes: number;
  readonly signature?: Signature;
}

/** A synchronous request: the page is blocked until it has the answer. */
export interface PageQuestion<Answer = unknown> {
  readonly kind: "question";
  readonly channel: string;
  readonly read: (answer: unknown) => Answer;
}

/** The main process sends a payload; the page's listeners get what the reader makes of it. */
export interface PageEvent<Name extends string = string, Heard extends unknown[] = unknown[], Payload = unknown> {
  readonly kind: "event";
  readonly channel: Name;
  readonly read: EventReader<Heard, Payload>;
}

/** Turns a payload into the listener's arguments, or into null to drop a malformed one. */
export interface EventReader<Heard extends unknown[], Payload> {
  (payload: unknown): Heard | null;
  /** For the compiler only: what the main process sends. */
  readonly payload?: Payload;
}

type Arity<Signature extends Call> = Required<Parameters<Signature>>["length"];
/** A call without arguments needs no count; any other must state its own. */
type Count<Signature extends Call> = Arity<Signature> extends 0 ? [] : [takes: Arity<Signature>];

export function request<Signature extends Call>(channel: string, ...count: Count<Signature>): PageRequest<Signature> {
  return { kind: "request", channel, takes: (count as number[])[0] ?? 0 };
}

export function message<Signature extends Call>(channel: string, ...count: Count<Signature>): PageMessage<Signature> {
  return { kind: "message", channel, takes: (count as number[])[0] ?? 0 };
}

export function question<Answer>(channel: string): PageQuestion<Answer> {
  return { kind: "question", channel, read: (answer) => answer as Answer };
}

/** A question that returns true only if the main process answers exactly `true`. */
export function yesOrNo(channel: string): PageQuestion<boolean> {
  return { kind: "question", channel, read: (answer) => answer === true };
}

export function event<Name extends string, Heard extends unknown[], Payload>(
  channel: Name,
  read: EventReader<Heard, Payload>,
): PageEvent<Name, Heard, Payload> {
  return { kind: "event", channel, read };
}
