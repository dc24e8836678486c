import { rmSync } from "node:fs";
import { createServer, type Server } from "node:net";
import { createJsonLines } from "./json-lines.ts";

export interface ControlRequest {
  id: number;
  call: string;
  args: unknown[];
}

export type ControlReply = { id: number; result?: unknown } | { id: number; error: string };

/** Serves the controls at a Unix socket, which only this user may open. */
export function serveControls(controls: object, path: string): Server {
  rmSync(path, { force: true });
  process.once("exit", () => rmSync(path, { force: true }));
  const server = createServer((socket) => {
    const line = createJsonLines(socket, async (request) =>
      line.send(await answer(controls, request as ControlRequest)),
    );
  });
  // Only logs an error, as when the path is too long for a socket: people can use the client without these controls.
  server.on("error", (error) => console.error(`No script can control this client: ${error.message}`));
  const umask = process.umask(0o077);
  server.listen(path);
  process.umask(umask);
  return server;
}

/** Runs the call that a request names. */
export async function answer(controls: object, { id, call, args }: ControlRequest): Promise<ControlReply> {
  try {
    if (!Object.hasOwn(controls, call)) {
      throw new Error(`There is no control "${call}" among: ${Object.keys(controls).join(", ")}.`);
    }
    const run = controls[call as keyof typeof controls] as (...args: unknown[]) => unknown;
    return { id, result: await run(...args) };
  } catch (error) {
    return { id, error: error instanceof Error ? error.message : String(error) };
  }
}
