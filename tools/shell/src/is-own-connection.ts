import type { Socket } from "node:net";
import { describeEnd, readTcpSockets } from "./read-tcp-sockets.ts";

const known = new WeakMap<Socket, boolean>();

/** Whether the same user, or root, is at the other end of a connection within this computer. Only Linux tells. */
export function isOwnConnection(socket: Socket): boolean {
  if (process.platform !== "linux") return true;
  const isOwn = known.get(socket) ?? isOwnEnd(socket);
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
