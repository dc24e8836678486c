import { statSync } from "node:fs";
import type { Socket } from "node:net";
import { describeEnd, isOwnSocket, readTcpSockets, type TcpSocket } from "./read-tcp-sockets.ts";

/**
 * Whether the kernel says that another user's program is at the other end of a connection. It doesn't name what comes from
 * outside of a container. To root nobody is foreign: the person at the computer has a browser of their own.
 *
 * A look at the kernel's list misses a line when one beside it goes meanwhile. Another user can have that happen to theirs
 * in every third look, so where much depends on the answer it takes many. Each costs some milliseconds.
 */
export function isForeignConnection(socket: Socket, looks = 2): boolean {
  if (process.getuid!() === 0) return false;
  const near = describeEnd(socket.localAddress ?? "", socket.localPort ?? 0);
  const far = describeEnd(socket.remoteAddress ?? "", socket.remotePort ?? 0);
  let peer: TcpSocket | undefined;
  for (let look = 0; !peer && look < looks; look++) peer = findSocket(far, near);
  if (peer) return !isOwnSocket(peer) && !isOutsideRoot(peer);
  // Who has left meanwhile isn't named any more, either, nor who comes to ::1 from elsewhere. On a Mac nobody is.
  return !findSocket(near, far)?.isOpen && !readTcpSockets().next().done;
}

function findSocket(local: string, remote: string): TcpSocket | undefined {
  for (const socket of readTcpSockets()) if (socket.local === local && socket.remote === remote) return socket;
  return undefined;
}

/**
 * A container with ids of its own has one for all whom it doesn't know. Root among them brings a forwarded port in. Where
 * the network isn't the container's own, others could have that id, too.
 */
function isOutsideRoot({ inode, uid }: TcpSocket): boolean {
  const [root, network] = ["/proc/sys", "/proc/sys/net/ipv4/ip_forward"].map(
    (path) => statSync(path, { throwIfNoEntry: false })?.uid,
  );
  return inode !== "0" && uid === root && network === 0;
}
