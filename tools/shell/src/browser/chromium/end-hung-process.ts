import { setTimeout as sleep } from "node:timers/promises";
import type { ProtocolConnection } from "./connection.ts";

const SAMPLE_MS = 500;
/** A hung page gets at least that much of a crowded processor, and pages at rest far less. */
const BUSY_SHARE = 0.1;

/**
 * Ends the page process that works hardest. Chromium crashes no page with a load on its way, and doesn't say which
 * process is whose; but one that holds a load back never rests.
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

  /** Seconds of work by process id. */
  async function measure(): Promise<Map<number, number>> {
    const { processInfo } = await connection.send("SystemInfo.getProcessInfo");
    return new Map(processInfo.filter(({ type }) => type === "renderer").map(({ id, cpuTime }) => [id, cpuTime]));
  }
}
