import { spawnSync } from "node:child_process";
import type { Socket } from "node:net";
import { describeEnd, readTcpSockets } from "./read-tcp-sockets.ts";

const known = new WeakMap<Socket, boolean>();

/** Whether the same user, or root, is at the other end of a connection within this computer. */
export function isOwnConnection(socket: Socket): boolean {
  const isOwn = known.get(socket) ?? (process.platform === "linux" ? isOwnEnd(socket) : isListed(socket));
  known.set(socket, isOwn);
  return isOwn;
}

function isOwnEnd({ localAddress, localPort, remoteAddress, remotePort }: Socket): boolean {
  if (!localAddress || !localPort || !remoteAddress || !remotePort) return false;
  const [near, far] = [describeEnd(localAddress, localPort), describeEnd(remoteAddress, remotePort)];
  for (const { inode, local, remote, uid } of readTcpSockets()) {
    // One that its program has left already counts as root's.
    if (local === far && remote === near) return inode !== "0" && [0, process.getuid!()].includes(uid);
  }
  return false;
}

/** Where the kernel has no such table. */
function isListed({ localPort, remotePort }: Socket): boolean {
  const args = ["-nP", "-a", "-u", String(process.getuid?.()), `-iTCP:${remotePort}`, "-Fn"];
  // Nothing when it can't run.
  const { stdout } = spawnSync("/usr/sbin/lsof", args, { encoding: "utf8" });
  return `${stdout}`.includes(`:${remotePort}->127.0.0.1:${localPort}\n`);
}
