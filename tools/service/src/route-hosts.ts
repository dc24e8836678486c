/**
 * Preloaded into a client's process (`node --import`), sends connections for the service's host names
 * to this computer. `ORVANE_HOST_ROUTES` holds pairs such as "app.orvane.example=4443 .ports.example=4444".
 */
import { Socket } from "node:net";

const routes = (process.env.ORVANE_HOST_ROUTES ?? "").split(" ").map((route) => route.split("=") as [string, string]);
const connect = Socket.prototype.connect as (this: Socket, ...args: unknown[]) => Socket;

Socket.prototype.connect = function (this: Socket, ...args: unknown[]): Socket {
  // `net.connect` hands its arguments over as one list that Node has marked; the mark must survive.
  const list = Array.isArray(args[0]) ? args[0] : args;
  const target = list[0] as { host?: string } | undefined;
  const port = typeof target === "object" ? findPort(target.host) : undefined;
  if (port !== undefined) list[0] = { ...target, host: "127.0.0.1", port };
  return connect.apply(this, args);
} as typeof Socket.prototype.connect;

function findPort(host: string | undefined): number | undefined {
  const route = host && routes.find(([name]) => (name.startsWith(".") ? host.endsWith(name) : host === name));
  return route ? Number(route[1]) : undefined;
}
