import { existsSync, readdirSync, readFileSync, readlinkSync } from "node:fs";
import { basename, join } from "node:path";
import { findMarkedProcesses } from "@orvane/shell/driver/marked-processes";
import type { MachinePort } from "../model/model.ts";

/** The kernel's tables; only Linux has them. */
const TABLES = ["/proc/net/tcp", "/proc/net/tcp6"];
const LISTENING = "0A";
const HTTP_TIMEOUT_MS = 2_000;

/**
 * Finds what answers at a loopback address, as far as its program has `mark` in its environment: those that listen
 * everywhere can be anybody's.
 */
export function createPortFinder({ address, mark }: { address: string; mark: string }): () => Promise<MachinePort[]> {
  const host = Buffer.from(address.split(".").map(Number)).reverse().toString("hex").toUpperCase();
  // Many servers listen everywhere, which takes in the machine's address.
  const isReachable = (local: string) => local.includes(`${host}:`) || /^0+:/.test(local);
  const known = new Map<string, Promise<MachinePort | null>>();
  return async () => {
    const sockets = TABLES.filter(existsSync).flatMap((table) =>
      readFileSync(table, "latin1")
        .split("\n")
        .map((line) => line.trim().split(/ +/))
        .filter(([, local, , state]) => local !== undefined && isReachable(local) && state === LISTENING),
    );
    const ports = sockets.map(([, local = "", , , , , , , , inode = ""]) => {
      const found = known.get(inode) ?? describePort(Number.parseInt(local.split(":")[1]!, 16), inode);
      known.set(inode, found);
      return found;
    });
    return (await Promise.all(ports)).filter((port) => port !== null).sort((a, b) => a.port - b.port);
  };

  async function describePort(port: number, inode: string): Promise<MachinePort | null> {
    const program = findProgram(inode);
    if (!program) return null;
    const answersHttp = await fetch(`http://${address}:${port}`, {
      method: "HEAD",
      redirect: "manual",
      signal: AbortSignal.timeout(HTTP_TIMEOUT_MS),
    }).then(
      () => true,
      // A development server may have to build the page first.
      ({ name }) => name === "TimeoutError",
    );
    return { port, internal: false, appProtocol: answersHttp ? "http" : null, ...program };
  }

  function findProgram(inode: string): Pick<MachinePort, "pid" | "processCmdline" | "processName"> | null {
    const owner = findMarkedProcesses(mark).find(({ pid }) => {
      const folder = `/proc/${pid}/fd`;
      return listFolder(folder).some((name) => readLink(join(folder, name)) === `socket:[${inode}]`);
    });
    if (!owner) return null;
    const { command, pid } = owner;
    return { pid, processName: basename(command.split(" ")[0]!), processCmdline: command };
  }
}

/** Nothing, where the program has ended. */
function listFolder(path: string): string[] {
  try {
    return readdirSync(path);
  } catch {
    return [];
  }
}

/** Nothing, where the program has closed the file meanwhile: it still has the others. */
function readLink(path: string): string | null {
  try {
    return readlinkSync(path);
  } catch {
    return null;
  }
}
