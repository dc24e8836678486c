import { existsSync, readFileSync } from "node:fs";

/** A connection or a listener on this computer. Both ends are written as `describeEnd` does it. */
export interface TcpSocket {
  local: string;
  remote: string;
  isListening: boolean;
  /** Whether neither end has closed the connection. */
  isOpen: boolean;
  /** The id of the user whose program has the socket. */
  uid: number;
  /** "0" once no program has the socket any more. */
  inode: string;
}

const TABLES = ["/proc/net/tcp", "/proc/net/tcp6"];
const IPV6_LOOPBACK = "00000000000000000000000001000000";

/** Only Linux has these tables; elsewhere the list is empty. */
export function* readTcpSockets(): Generator<TcpSocket> {
  for (const table of TABLES.filter(existsSync)) {
    for (const line of readFileSync(table, "latin1").trim().split("\n").slice(1)) {
      const [, local = "", remote = "", state, , , , uid, , inode = ""] = line.trim().split(/ +/);
      const ends = { local: stripPrefix(local), remote: stripPrefix(remote) };
      yield { ...ends, isListening: state === "0A", isOpen: state === "01", uid: Number(uid), inode };
    }
  }
}

/** Whether a program of this user, or of root, has the socket. */
export function isOwnSocket({ inode, uid }: TcpSocket): boolean {
  // A socket that its program has closed is listed as root's.
  return inode !== "0" && (uid === 0 || uid === process.getuid!());
}

/** Writes an address as the kernel's tables do. Of IPv6 it knows only ::1: for others, the text matches no socket. */
export function describeEnd(host: string, port: number): string {
  const bytes = host.replace("::ffff:", "").split(".").map(Number);
  const address = host === "::1" ? IPV6_LOOPBACK : Buffer.from(bytes).reverse().toString("hex");
  return `${address}:${port.toString(16).padStart(4, "0")}`.toUpperCase();
}

/** Sockets that take both IPv6 and IPv4 list an IPv4 address as an IPv6 one with this prefix. */
function stripPrefix(end: string): string {
  return end.replace(/^0{16}FFFF0000/, "");
}
