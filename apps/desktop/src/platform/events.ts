/** An event whose default action the listener can refuse. */
export interface PlatformEvent {
  preventDefault(): void;
  readonly defaultPrevented: boolean;
}

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

type Intersection<Union> = (Union extends unknown ? (value: Union) => void : never) extends (value: infer All) => void
  ? All
  : never;

/** One overload for each event of a map from event names to listener arguments, as Electron declares them. */
export type Listen<Events> = Intersection<
  {
    [Name in keyof Events]: (event: Name, listener: (...args: Extract<Events[Name], unknown[]>) => void) => unknown;
  }[keyof Events]
>;

type ListenTo<Name extends string> = Listen<Record<NoInfer<Name>, []>>;

/** Listens to several events that carry no arguments. Returns a function that stops it. */
export function listenToEach<Name extends string>(
  emitter: { on: ListenTo<Name>; removeListener: ListenTo<Name> },
  events: readonly Name[],
  listener: () => void,
): () => void {
  const target = emitter as Record<"on" | "removeListener", (event: Name, listener: () => void) => unknown>;
  for (const event of events) target.on(event, listener);
  return () => {
    for (const event of events) target.removeListener(event, listener);
  };
}
