import { setTimeout as sleep } from "node:timers/promises";
import type { ProtocolConnection } from "./connection.ts";

const SAMPLE_MS = 500;
/** On a busy computer, a hung page still gets at least this share of a processor. Idle pages use far less. */
const BUSY_SHARE = 0.1;

/**
 * Kills the page process that uses most of the processor. Chromium can't crash a page while a load is pending, and
 * doesn't say which process belongs to which page. But one that holds up a load is always busy.
 */
export async function endHungProcess(connection: ProtocolConnection): Promise<void> {
  const before = await measure();
  await sleep(SAMPLE_MS);
  const worked = [...(await measure())].map(([id, seconds]) => ({
    id,
    seconds: seconds - (before.get(id) ?? seconds),
  }));
  const busiest = worked.sort((a, b) => b.seconds - a.seconds)[0];
  if (busiest && busiest.seconds * 1_000 > SAMPLE_MS * BUSY_SHARE) process.kill(busiest.id, "SIGKILL");

  /** The CPU time that each page process has used, in seconds, by process id. */
  async function measure(): Promise<Map<number, number>> {
    const { processInfo } = await connection.send("SystemInfo.getProcessInfo");
    return new Map(processInfo.filter(({ type }) => type === "renderer").map(({ id, cpuTime }) => [id, cpuTime]));
  }
}
