import { readdirSync, readlinkSync } from "node:fs";
import { connect } from "node:net";
import { basename, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { findMarkedProcesses } from "@orvane/shell/driver/marked-processes";
import { describeEnd, readTcpSockets } from "@orvane/shell/read-tcp-sockets";
import type { MachinePort } from "../model/model.ts";

const PATIENCE_MS = 2_000;
/** How long to wait for an answer: a development server may have to build the page first. */
const LONGEST_LOOK_MS = 120_000;
/** A server that sends nothing for that long has finished its answer. */
const SILENCE_MS = 5_000;
const MOST_BYTES = 64 * 1024 ** 2;
/** The first ephemeral port: from here on, the system chooses ports for programs that don't name one. */
const FIRST_CHOSEN_PORT = 32_768;
const SETTLED_MS = 5_000;

/**
 * Finds the ports that can be reached at a loopback address. Their programs must have `mark` in their environment, as
 * any program of this computer may listen on all interfaces. Root's programs at that very address count without it:
 * agents' terminals start them, and other users can't read their environment.
 */
export function createPortFinder({ address, mark }: { address: string; mark: string }): () => Promise<MachinePort[]> {
  const known = new Map<string, Promise<MachinePort | null>>();
  const seenAt = new Map<string, number>();
  return async () => {
    const ports = Array.from(readTcpSockets(), ({ inode, isListening, local, uid }) => {
      const port = Number.parseInt(local.split(":")[1]!, 16);
      const isAtAddress = local === describeEnd(address, port);
      // Many servers listen on all interfaces, and so at the machine's address.
      const isReachable = isListening && (isAtAddress || /^0+:/.test(local));
      if (!isReachable || !isSettled(port, inode)) return null;
      const found = known.get(inode) ?? describePort(port, inode, isAtAddress && uid === 0);
      known.set(inode, found);
      return found;
    });
    const found = (await Promise.all(ports)).filter((port) => port !== null);
    return found.map((port) => ({ ...port })).sort((a, b) => a.port - b.port);
  };

  /**
   * Whether to connect to a port already. On ports that the system chose, programs often wait for their own workers at
   * first, and could take this connection for one of them.
   */
  function isSettled(port: number, inode: string): boolean {
    if (!seenAt.has(inode)) seenAt.set(inode, Date.now());
    return port < FIRST_CHOSEN_PORT || Date.now() - seenAt.get(inode)! >= SETTLED_MS;
  }

  async function describePort(port: number, inode: string, isRoots: boolean): Promise<MachinePort | null> {
    const program = findProgram(inode) ?? (isRoots && { pid: null, processName: null, processCmdline: null });
    if (!program) return null;
    const found: MachinePort = { port, internal: false, appProtocol: null, ...program };
    const answer = speaksHttp(address, port).then((isHttp) => {
      if (isHttp) found.appProtocol = "http";
    });
    await Promise.race([answer, sleep(PATIENCE_MS, undefined, { ref: false })]);
    return found;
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

/** Many servers fail when a connection breaks off. So this reads the whole answer before it closes. */
function speaksHttp(host: string, port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const leave = () => {
      if (socket.writableEnded) return;
      socket.end();
      setTimeout(() => socket.destroy(), SILENCE_MS).unref();
    };
    const timer = setTimeout(leave, LONGEST_LOOK_MS).unref();
    const socket = connect({ host, port })
      .on("data", (bytes) => {
        const start = bytes.toString("latin1", 0, 10);
        resolve(start.startsWith("HTTP/"));
        // After "100 Continue", waits on: a development server still builds the page, and would stop if disconnected.
        if (!/^HTTP\/\S+ 1/.test(start)) socket.setTimeout(SILENCE_MS);
        if (socket.bytesRead > MOST_BYTES) leave();
        if (socket.bytesRead > 2 * MOST_BYTES) socket.destroy();
      })
      .on("timeout", leave)
      .on("error", () => {})
      .once("close", () => {
        clearTimeout(timer);
        resolve(false);
      });
    // Most servers answer "100 Continue" at once, however long the page takes.
    socket.write(`HEAD / HTTP/1.1\r\nHost: ${host}:${port}\r\nExpect: 100-continue\r\nConnection: close\r\n\r\n`);
  });
}

/** Returns an empty list if the program has ended. */
function listFolder(path: string): string[] {
  try {
    return readdirSync(path);
  } catch {
    return [];
  }
}

/** Returns null if the program has closed the file meanwhile. */
function readLink(path: string): string | null {
  try {
    return readlinkSync(path);
  } catch {
    return null;
  }
}
