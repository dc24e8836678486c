import { rm, stat, utimes, writeFile } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { PRIVATE_FILE } from "./private-file.ts";

/** The process that has the turn renews its file. After this long without a renewal, it counts as killed. */
const TURN_LIMIT_MS = 5_000;
const TURN_RENEWAL_MS = 1_000;
const TURN_POLL_MS = 5;

/**
 * Runs a step while no other program runs one for the same path. Otherwise, for example, two programs that replace an
 * abandoned lock could remove each other's new one.
 */
export async function inFileTurn<Result>(path: string, step: () => Promise<Result>): Promise<Result> {
  while (!(await beginTurn(path))) {
    const startedMs = await stat(path).then(({ mtimeMs }) => mtimeMs, Date.now);
    if (Math.abs(Date.now() - startedMs) > TURN_LIMIT_MS) await rm(path, { force: true });
    else await sleep(TURN_POLL_MS);
  }
  const renewal = setInterval(() => void utimes(path, new Date(), new Date()).catch(() => {}), TURN_RENEWAL_MS);
  try {
    return await step();
  } finally {
    clearInterval(renewal);
    await rm(path, { force: true });
  }
}

async function beginTurn(path: string): Promise<boolean> {
  try {
    await writeFile(path, "", { flag: "wx", mode: PRIVATE_FILE.mode });
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") return false;
    throw error;
  }
}
