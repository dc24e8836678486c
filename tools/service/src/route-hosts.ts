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
  // `net.connect` hands its arguments over as one list that Node has marked; the mark must survive.
  const list = Array.isArray(args[0]) ? args[0] : args;
  const target = list[0] as { host?: string } | undefined;
  const port = typeof target === "object" && target.host ? findRoutedPort(routes, target.host) : undefined;
  if (port !== undefined) list[0] = { ...target, host: "127.0.0.1", port };
  return connect.apply(this, args);
} as typeof Socket.prototype.connect;

const { ORVANE_BROWSER, ORVANE_CODEX_PROXY, ORVANE_PROVIDER_PAGES } = process.env;

// The Codex CLI's script starts a program that isn't Node but follows a proxy. Nothing else gets it: the person's own
// browser, which the client may start, outlives the proxy.
if (ORVANE_CODEX_PROXY && process.argv[1]?.endsWith("/codex/bin/codex.js")) {
  process.env.HTTPS_PROXY = ORVANE_CODEX_PROXY;
  // A person's own "*", to which the client adds this computer's names, would lead past that proxy.
  for (const name of ["NO_PROXY", "no_proxy"]) process.env[name] = process.env[name]?.replace(/^\*,/, "") ?? "";
}

// The shell's own browser knows the host names.
if (ORVANE_PROVIDER_PAGES && (ORVANE_BROWSER || process.versions.electron)) {
  routeLinks(new Map(ORVANE_PROVIDER_PAGES.split(" ").map((page) => [new URL(page).pathname.slice(1), page])));
}
