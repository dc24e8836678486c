/**
 * Preloaded into a client's process (`node --import`) and, through its environment, into the Node programs that it
 * starts: sends connections for the service's host names to this computer. `ORVANE_HOST_ROUTES` holds pairs such as
 * "app.orvane.example=4443 .ports.example=4444".
 */
import { Socket } from "node:net";
import { findRoutedPort, type HostRoute } from "./find-routed-port.ts";
import { routeLinks } from "./route-links.ts";

const routes = (process.env.ORVANE_HOST_ROUTES ?? "").split(" ").map((route): HostRoute => {
  const [host = "", port] = route.split("=");
  return [host, Number(port)];
});
const connect = Socket.prototype.connect as (this: Socket, ...args: unknown[]) => Socket;

Socket.prototype.connect = function (this: Socket, ...args: unknown[]): Socket {
  // `net.connect` passes its arguments as one array that Node has marked. A copy would lose the mark.
  const list = Array.isArray(args[0]) ? args[0] : args;
  const target = list[0] as { host?: string } | undefined;
  const port = typeof target === "object" && target.host ? findRoutedPort(routes, target.host) : undefined;
  if (port !== undefined) list[0] = { ...target, host: "127.0.0.1", port };
  return connect.apply(this, args);
} as typeof Socket.prototype.connect;

const { ORVANE_BROWSER, ORVANE_CODEX_PROXY, ORVANE_PROVIDER_PAGES } = process.env;

// The Codex CLI's script starts a program that isn't Node, but uses a proxy. No other program gets the proxy: the
// client may start the person's own browser, which still runs when the proxy has ended.
if (ORVANE_CODEX_PROXY && process.argv[1]?.endsWith("/codex/bin/codex.js")) {
  process.env.HTTPS_PROXY = ORVANE_CODEX_PROXY;
  // Removes the person's own "*", which would bypass the proxy. The client has appended this computer's names to it.
  for (const name of ["NO_PROXY", "no_proxy"]) process.env[name] = process.env[name]?.replace(/^\*,/, "") ?? "";
}

// Only for the person's own browser: the shell's browser can resolve the host names itself.
if (ORVANE_PROVIDER_PAGES && (ORVANE_BROWSER || process.versions.electron)) {
  routeLinks(new Map(ORVANE_PROVIDER_PAGES.split(" ").map((page) => [new URL(page).pathname.slice(1), page])));
}
