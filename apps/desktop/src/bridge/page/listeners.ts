// biome-ignore lint/suspicious/noExplicitAny: each set of listeners states its own kind.
type AnyListener = (...args: any[]) => unknown;

export type Unsubscribe = () => void;

/** Calls one of the page's listeners; one that throws must not keep the next from hearing. */
export function tell<Listener extends AnyListener>(listener: Listener, ...args: Parameters<Listener>): void {
  try {
    listener(...args);
  } catch (error) {
    console.error(error);
  }
}

/** Listeners of the page, each with what belongs to its subscription. */
export function createSubscriptions<Listener extends AnyListener, Details = undefined>() {
  const subscriptions = new Set<{ listener: Listener; details: Details }>();
  return { add, current: () => [...subscriptions] };

  function add(listener: Listener, details: Details): Unsubscribe {
    const subscription = { listener, details };
    subscriptions.add(subscription);
    return () => {
      subscriptions.delete(subscription);
    };
  }
}

/** What a page gets for something that can't be called. */
export const neverSubscribed: Unsubscribe = () => {};

export function isListener(value: unknown): value is AnyListener {
  return typeof value === "function";
}
