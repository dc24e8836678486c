import http from "node:http";
import net from "node:net";
import { type Duplex, duplexPair, PassThrough } from "node:stream";
import { EMBEDDED_IDE_SERVER_PORT } from "@orvane/forgebay-core/machine-protocols/well-known-ports";
import type { Machine } from "../model/model.ts";
import { AGENT_CALLBACK_PORT } from "../page/agent-callback-port.ts";
import { createPracticePostgres } from "./create-practice-postgres.ts";
import { isForeignProgram } from "./is-foreign-program.ts";

export interface MachinePrograms {
  /** A connection to what listens on a machine's port, or null. */
  connect(machine: Machine, port: number): Promise<Duplex | null>;
}

/**
 * Connects to the program that listens on a port of the machine's own loopback address. If there is none, a stand-in
 * answers: a small editor on the IDE's port and, on ports that the machine lists, a page for HTTP, a practice database
 * for PostgreSQL, and an echo for anything else.
 */
export function createMachinePrograms({
  addressOf,
  editor,
}: {
  addressOf(machine: Machine): string;
  editor: { connect(machine: Machine): Duplex };
}): MachinePrograms {
  const places = new WeakMap<object, string>();
  const server = http.createServer((request, response) => {
    const place = places.get(request.socket) ?? "a machine";
    response.writeHead(200, { "content-type": "text/html; charset=utf-8" });
    response.end(
      `<!doctype html><title>${place}</title><h1>${place}</h1><p>${request.method} ${encodeURI(request.url ?? "/")}</p>\n`,
    );
  });

  return {
    async connect(machine, port) {
      const program = await connectTo(addressOf(machine), port);
      if (program) return program;
      if (port === EMBEDDED_IDE_SERVER_PORT) return editor.connect(machine);
      const isAgent = port === AGENT_CALLBACK_PORT;
      const place = isAgent ? `The agent on ${machine.alias}` : `${machine.alias}, port ${port}`;
      const listener = machine.ports.find((each) => each.port === port);
      if (!listener && !isAgent) return null;
      if (listener?.processName === "postgres") return createPracticePostgres(place);
      if (listener && listener.appProtocol !== "http") return new PassThrough();
      const [near, far] = duplexPair();
      places.set(far, place);
      server.emit("connection", far);
      return near;
    },
  };
}

async function connectTo(host: string, port: number): Promise<net.Socket | null> {
  // Other systems have only one loopback address, so connections to a machine's own would hang.
  if (process.platform !== "linux") return null;
  const { promise, resolve } = Promise.withResolvers<net.Socket | null>();
  const socket = net.connect({ host, port, noDelay: true });
  socket.once("connect", () => resolve(socket)).once("error", () => resolve(null));
  const program = await promise;
  if (!program || !isForeignProgram(program)) return program;
  program.destroy();
  return null;
}
