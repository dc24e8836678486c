import { fileURLToPath } from "node:url";
import { compileForElectron } from "../../../compile-for-electron.ts";
import { findElectron } from "../../../find-electron.ts";
import type { DesktopOptions } from "./desktop-options.ts";

/** Whether tests run the client in real Electron, which needs a real or virtual screen. */
export const inElectron = !!process.env.ORVANE_IN_ELECTRON;

const PERSON = fileURLToPath(new URL("../person/join-electron.ts", import.meta.url));

/** The command line that starts the client in Electron, without the client's folder, which has to follow. */
export async function findElectronCommand({ isAttended, packaged, surroundings }: DesktopOptions): Promise<string[]> {
  if (isAttended || packaged || surroundings) {
    throw new Error("Electron runs no test as installed, at the live page or in other surroundings.");
  }
  const electron = findElectron();
  if (!electron) throw new Error("Electron, or a screen for it, is missing. CI must not be set.");
  const { program, switches } = electron;
  return [program, ...switches, "--remote-debugging-port=0", "--require", await compileForElectron(PERSON)];
}
