import { existsSync, readFileSync } from "node:fs";

/** A connection or a listener on this computer. Both ends are written as `describeEnd` does it. */
export interface TcpSocket {
  local: string;
  remote: string;
  isListening: boolean;
  /** Neither end has closed it. */
  isOpen: boolean;
  /** Of the user whose program has it. */
  uid: number;
  /** "0" when no program has it any more. */
  inode: string;
}

const TABLES = ["/proc/net/tcp", "/proc/net/tcp6"];
const IPV6_LOOPBACK = "00000000000000000000000001000000";

/** Only Linux tells; elsewhere there are none. */
export function* readTcpSockets(): Generator<TcpSocket> {
  for (const table of TABLES.filter(existsSync)) {
    for (const line of readFileSync(table, "latin1").trim().split("\n").slice(1)) {
      const [, local = "", remote = "", state, , , , uid, , inode = ""] = line.trim().split(/ +/);
      const ends = { local: stripPrefix(local), remote: stripPrefix(remote) };
      yield { ...ends, isListening: state === "0A", isOpen: state === "01", uid: Number(uid), inode };
    }
  }
}

/** Whether a program of this user, or of root, has it. */
export function isOwnSocket({ inode, uid }: TcpSocket): boolean {
  // One that its program has left already counts as root's.
  return inode !== "0" && (uid === 0 || uid === process.getuid!());
}

/** In the kernel's own way. Of IPv6 only ::1 is ours: what this says of other addresses is no socket's end. */
export function describeEnd(host: string, port: number): string {
  const bytes = host.replace("::ffff:", "").split(".").map(Number);
  const address = host === "::1" ? IPV6_LOOPBACK : Buffer.from(bytes).reverse().toString("hex");
  return `${address}:${port.toString(16).padStart(4, "0")}`.toUpperCase();
}

/** Programs that speak IPv6 as well have IPv4 addresses inside longer ones. */
function stripPrefix(end: string): string {
  return end.replace(/^0{16}FFFF0000/, "");
}
