import { statSync } from "node:fs";
import type { Socket } from "node:net";
import { describeEnd, isOwnSocket, readTcpSockets, type TcpSocket } from "./read-tcp-sockets.ts";

/**
 * Whether the kernel lists the other end of a connection as another user's. From inside a container it doesn't list
 * programs outside. For root, nobody is foreign: the person at the computer has a browser that runs as another user.
 *
 * A read of the kernel's table can miss an entry if the one beside it is removed at that moment. Another user can hide
 * their own entry like this in every third read. So where much depends on the answer, the caller asks for many `looks`.
 * Each takes some milliseconds.
 */
export function isForeignConnection(socket: Socket, looks = 2): boolean {
  if (process.getuid!() === 0) return false;
  const near = describeEnd(socket.localAddress ?? "", socket.localPort ?? 0);
  const far = describeEnd(socket.remoteAddress ?? "", socket.remotePort ?? 0);
  let peer: TcpSocket | undefined;
  for (let look = 0; !peer && look < looks; look++) peer = findSocket(far, near);
  if (peer) return !isOwnSocket(peer) && !isOutsideRoot(peer);
  // The table lacks the peer. If the connection is open, the peer is outside of this container. A peer that has closed
  // it, or that reaches ::1 from another address, counts as foreign. macOS has no table, so nobody is foreign there.
  return !findSocket(near, far)?.isOpen && !readTcpSockets().next().done;
}

function findSocket(local: string, remote: string): TcpSocket | undefined {
  for (const socket of readTcpSockets()) if (socket.local === local && socket.remote === remote) return socket;
  return undefined;
}

/**
 * Whether the socket may belong to root outside of the container, who forwards a port into it. In a container with user
 * ids of its own, all unmapped outside users share one id. That counts as root's only if the container has a network of
 * its own, too: otherwise, the socket could belong to any user of the host.
 */
function isOutsideRoot({ inode, uid }: TcpSocket): boolean {
  const [root, network] = ["/proc/sys", "/proc/sys/net/ipv4/ip_forward"].map(
    (path) => statSync(path, { throwIfNoEntry: false })?.uid,
  );
  return inode !== "0" && uid === root && network === 0;
}
