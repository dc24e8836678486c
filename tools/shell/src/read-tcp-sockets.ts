import { existsSync, readFileSync } from "node:fs";
import { isIPv6 } from "node:net";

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

/** In the kernel's own way. */
export function describeEnd(host: string, port: number): string {
  const address = isIPv6(host) ? readIpv6(host).swap32() : Buffer.from(host.split(".").map(Number)).reverse();
  const number = Buffer.from([port >> 8, port & 255]);
  return stripPrefix(`${address.toString("hex")}:${number.toString("hex")}`.toUpperCase());
}

function readIpv6(host: string): Buffer {
  // A URL has no IPv4 address at its end.
  const words = new URL(`http://[${host}]`).hostname.replace(/\w+/g, (word) => word.padStart(4, "0"));
  const [start = "", end = ""] = words.split("::").map((half) => half.replace(/\W/g, ""));
  return Buffer.from(start + end.padStart(32 - start.length, "0"), "hex");
}

/** Programs that speak IPv6 as well have IPv4 addresses inside longer ones. */
function stripPrefix(end: string): string {
  return end.replace(/^0{16}FFFF0000/, "");
}
