import type { Socket } from "node:net";
import { describeEnd, readTcpSockets } from "@orvane/shell/read-tcp-sockets";
import { NOBODY } from "../practice-machine/start-postgres.ts";

/** The lowest user id of a person. The system's own users, such as a database's, have smaller ones. */
const FIRST_PERSON = 1_000;
/**
 * How long a program counts as checked: with thousands of connections, each check takes milliseconds. While the program
 * has its port, no other one can get it.
 */
const LOOK_LASTS_MS = 1_000;

const looks = new Map<string, number>();

/** Whether another user's program has answered: anybody can listen on the machines' addresses. */
export function isForeignProgram({ localAddress, localPort, remoteAddress, remotePort }: Socket): boolean {
  const [near, far] = [describeEnd(localAddress!, localPort!), describeEnd(remoteAddress!, remotePort!)];
  if (performance.now() - (looks.get(far) ?? Number.NEGATIVE_INFINITY) < LOOK_LASTS_MS) return false;
  const anywhere = new RegExp(`^0+${far.slice(far.indexOf(":"))}$`);
  const sockets = [...readTcpSockets()];
  const program =
    // Until a program has accepted the connection, its end has no owner, so the listener's owner counts.
    sockets.find(({ inode, local, remote }) => local === far && remote === near && inode !== "0") ??
    sockets.find(({ isListening, local }) => isListening && local === far) ??
    sockets.find(({ isListening, local }) => isListening && anywhere.test(local));
  const machinesUser = process.getuid!() || NOBODY;
  if (program && program.uid >= FIRST_PERSON && program.uid !== machinesUser) return true;
  looks.set(far, performance.now());
  return false;
}
