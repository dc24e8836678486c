/** What an address of the web application shows. */
export interface Route {
  view: View;
  /** Alias of the selected machine. */
  box: string | null;
  thread: string | null;
}

/**
 * The names come from the keys of `PATHS`, so a new view needs an entry there and nothing here.
 */
export type View = keyof typeof PATHS;

const PATHS = {
  thread: "/desktop",
  client: "/desktop/client",
  "new-project": "/desktop/new-project",
  agents: "/desktop/agents",
  computer: "/desktop/computer",
  connections: "/desktop/connections",
  checkout: "/desktop/billing/checkout-window",
  signin: "/signin",
};

export function parseRoute({ pathname, searchParams }: URL): Route {
  // Skips the whole match and the prefix: "/t/abc/x" gives "abc". Without a match this is
  // undefined, and the `thread` parameter counts instead.
  const [, , threadId] = /^\/(t|thread)\/([^/]+)/.exec(pathname) ?? [];
  const view = Object.keys(PATHS).find((name) => PATHS[name as View] === pathname) as View | undefined;
  // Either parameter opens the connections whatever the path's own view is, except below
  // "/signin".
  const isAboutMcpServers = searchParams.has("mcpConnectionId") || searchParams.get("integration") === "mcp";
  return {
    view: pathname.startsWith(PATHS.signin) ? "signin" : isAboutMcpServers ? "connections" : (view ?? "thread"),
    box: searchParams.get("box")?.trim() || null,
    thread: threadId ?? searchParams.get("thread"),
  };
}

/**
 * Leaves out empty values, so that no bare "?" remains: box "a" alone gives "/desktop?box=a".
 */
export function buildPath({ view = "thread", box, thread }: Partial<Route>): string {
  const query = new URLSearchParams();
  if (box) query.set("box", box);
  if (thread) query.set("thread", thread);
  return query.size > 0 ? `${PATHS[view]}?${query}` : PATHS[view];
}
