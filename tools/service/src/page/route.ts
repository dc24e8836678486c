/** What an address of the web application shows. */
export interface Route {
  view: "thread" | "client" | "signin" | "checkout";
  /** Alias of the selected machine. */
  box: string | null;
  thread: string | null;
}

export function parseRoute({ pathname, searchParams }: URL): Route {
  const [, , threadId] = /^\/(t|thread)\/([^/]+)/.exec(pathname) ?? [];
  const view =
    pathname === "/desktop/client"
      ? "client"
      : pathname === "/desktop/billing/checkout-window"
        ? "checkout"
        : pathname.startsWith("/signin")
          ? "signin"
          : "thread";
  return { view, box: searchParams.get("box")?.trim() || null, thread: threadId ?? searchParams.get("thread") };
}

export function buildPath({ view, box, thread }: Partial<Route>): string {
  const query = new URLSearchParams();
  if (box) query.set("box", box);
  if (thread) query.set("thread", thread);
  const path = view === "client" ? "/desktop/client" : view === "signin" ? "/signin" : "/desktop";
  return query.size > 0 ? `${path}?${query}` : path;
}
