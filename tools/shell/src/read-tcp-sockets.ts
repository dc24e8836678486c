import { existsSync, readFileSync } from "node:fs";

/** A connection or a listener on this computer. Both ends are written as `describeEnd` does it. */
export interface TcpSocket {
  local: string;
  remote: string;
  isListening: boolean;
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
      yield { ...ends, isListening: state === "0A", uid: Number(uid), inode };
    }
  }
}

/** Of an IPv4 address, in the kernel's own way. */
export function describeEnd(host: string, port: number): string {
  const [address, number] = [Buffer.from(host.split(".").map(Number)).reverse(), Buffer.from([port >> 8, port & 255])];
  return `${address.toString("hex")}:${number.toString("hex")}`.toUpperCase();
}

/** Programs that speak IPv6 as well have IPv4 addresses inside longer ones. */
function stripPrefix(end: string): string {
  return end.replace(/^0{16}FFFF0000/, "");
}
