import http from "node:http";
import { type Duplex, duplexPair, PassThrough } from "node:stream";
import type { Machine } from "../model/model.ts";

export interface MachinePrograms {
  /** A connection to what listens on a machine's port, or null. */
  connect(machine: Machine, port: number): Duplex | null;
}

/** What the machines' ports answer: a small page where the port speaks HTTP, elsewhere every byte comes back. */
export function createMachinePrograms(): MachinePrograms {
  const places = new WeakMap<object, string>();
  const server = http.createServer((request, response) => {
    const place = places.get(request.socket) ?? "a machine";
    response.writeHead(200, { "content-type": "text/html; charset=utf-8" });
    response.end(
      `<!doctype html><title>${place}</title><h1>${place}</h1><p>${request.method} ${encodeURI(request.url ?? "/")}</p>\n`,
    );
  });

  return {
    connect(machine, port) {
      const listener = machine.ports.find((each) => each.port === port);
      if (!listener) return null;
      if (listener.appProtocol !== "http") return new PassThrough();
      const [near, far] = duplexPair();
      places.set(far, `${machine.alias}, port ${port}`);
      server.emit("connection", far);
      return near;
    },
  };
}
