/*
 * Keeps one path per viewer email in localStorage and turns it back into a route when the page
 * needs one. Recalling prefers the address's back parameter, then the stored path, then the
 * default route.
 */
import { buildPath, parseRoute, type Route } from "./route.ts";
import type { Overview } from "./state.ts";

const KEY = "places";

/** Where the viewer was last, whatever has taken them away: a sign-in, a crash, a restart, another account. */
export function recallPlace({ viewer, machines }: Overview): Route {
  const askedToSignIn = new URL(location.href).searchParams.get("back");
  const path = askedToSignIn ?? (viewer && readPlaces()[viewer.email]) ?? buildPath({});
  const { view, box, thread } = parseRoute(new URL(path, location.origin));
  const machine = machines.find(({ alias }) => alias === box);
  const hasThread = machine?.threads.some(({ id }) => id === thread);
  // A machine or thread that is no longer in the overview becomes null, while the view stays.
  return { view, box: machine ? box : null, thread: hasThread ? thread : null };
}

export function rememberPlace({ viewer }: Overview, route: Route): void {
  // Sign-in and checkout are never stored, so recalling can't lead back into them from storage.
  if (!viewer || route.view === "signin" || route.view === "checkout") return;
  const places = readPlaces();
  const path = buildPath(route);
  if (places[viewer.email] !== path) localStorage.setItem(KEY, JSON.stringify({ ...places, [viewer.email]: path }));
}

function readPlaces(): Record<string, string> {
  return JSON.parse(localStorage.getItem(KEY) ?? "{}");
}
