// biome-ignore lint/suspicious/noExplicitAny: must fit every listener; each set declares its own type.
type AnyListener = (...args: any[]) => unknown;

export type Unsubscribe = () => void;

/** Calls one of the page's listeners; if it throws, the next must still be called. */
export function tell<Listener extends AnyListener>(listener: Listener, ...args: Parameters<Listener>): void {
  try {
    listener(...args);
  } catch (error) {
    console.error(error);
  }
}

/** Listeners of the page, each with the details of its subscription. */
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

/** What a page gets when its listener isn't a function. */
export const neverSubscribed: Unsubscribe = () => {};

export function isListener(value: unknown): value is AnyListener {
  return typeof value === "function";
}
