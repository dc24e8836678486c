import { spawnSync } from "node:child_process";
import type { Server, Socket } from "node:net";
import { describeEnd, isOwnSocket, readTcpSockets } from "./read-tcp-sockets.ts";

/**
 * For each accepted connection, by its two ends: whether it is this user's own. Null until the next call of `look`.
 */
const expected = new Map<string, boolean | null>();

/** Whether the same user, or root, is at the other end of a connection within this computer. */
export function isOwnConnection(socket: Socket): boolean {
  return expected.get(nameEnds(socket)) ?? look(socket);
}

/** Lets one call of `look` answer for all open connections: with thousands, each call would block for milliseconds. */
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

/** Both ends as the program at the other end lists them: its own address first. */
function nameEnds({ localAddress = "", localPort = 0, remoteAddress = "", remotePort = 0 }: Socket): string {
  return `${describeEnd(remoteAddress, remotePort)} ${describeEnd(localAddress, localPort)}`;
}

function listOwnEnds(): string[] {
  return [...readTcpSockets()].filter(isOwnSocket).map(({ local, remote }) => `${local} ${remote}`);
}

/** Does the same as `listOwnEnds` on macOS, which has no /proc/net/tcp. */
function listOwnEndsByProgram(): string[] {
  const args = ["-nP", "-a", "-u", String(process.getuid?.()), "-iTCP", "-Fn"];
  // `stdout` is null if lsof can't run. Then no connection counts as the user's own.
  const { stdout } = spawnSync("/usr/sbin/lsof", args, { encoding: "utf8" });
  const ends = `${stdout}`.matchAll(/^n([\d.]+):(\d+)->([\d.]+):(\d+)$/gm);
  return Array.from(
    ends,
    ([, local, localPort, remote, remotePort]) =>
      `${describeEnd(local!, Number(localPort))} ${describeEnd(remote!, Number(remotePort))}`,
  );
}
