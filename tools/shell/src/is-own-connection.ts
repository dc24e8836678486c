import { spawnSync } from "node:child_process";
import type { Server, Socket } from "node:net";
import { describeEnd, isOwnSocket, readTcpSockets } from "./read-tcp-sockets.ts";

/** What the first look since has told of accepted connections, by their ends; null until then. */
const expected = new Map<string, boolean | null>();

/** Whether the same user, or root, is at the other end of a connection within this computer. */
export function isOwnConnection(socket: Socket): boolean {
  return expected.get(nameEnds(socket)) ?? look(socket);
}

/** Has one look tell of all connections that a server has by then: among thousands, each takes milliseconds. */
export function shareLooks(server: Server): void {
  server.on("connection", (socket: Socket) => {
    const ends = nameEnds(socket);
    expected.set(ends, null);
    socket.once("close", () => expected.delete(ends));
  });
}

function look(socket: Socket): boolean {
  const own = new Set(process.platform === "linux" ? listOwnEnds() : listOwnEndsByProgram());
  for (const [ends, isOwn] of expected) expected.set(ends, isOwn ?? own.has(ends));
  return own.has(nameEnds(socket));
}

/** As the program at the other end has them. */
function nameEnds({ localAddress = "", localPort = 0, remoteAddress = "", remotePort = 0 }: Socket): string {
  return `${describeEnd(remoteAddress, remotePort)} ${describeEnd(localAddress, localPort)}`;
}

function listOwnEnds(): string[] {
  return [...readTcpSockets()].filter(isOwnSocket).map(({ local, remote }) => `${local} ${remote}`);
}

/** Where the kernel has no such table. */
function listOwnEndsByProgram(): string[] {
  const args = ["-nP", "-a", "-u", String(process.getuid?.()), "-iTCP", "-Fn"];
  // Nothing when it can't run.
  const { stdout } = spawnSync("/usr/sbin/lsof", args, { encoding: "utf8" });
  const ends = `${stdout}`.matchAll(/^n([\d.]+):(\d+)->([\d.]+):(\d+)$/gm);
  return Array.from(
    ends,
    ([, local, localPort, remote, remotePort]) =>
      `${describeEnd(local!, Number(localPort))} ${describeEnd(remote!, Number(remotePort))}`,
  );
}
