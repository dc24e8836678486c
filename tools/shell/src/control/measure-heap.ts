import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

/** Bytes that the client still needs: what is left after the garbage has gone. */
export function measureHeap(): number {
  setFlagsFromString("--expose-gc");
  const collectGarbage: () => void = runInNewContext("gc");
  collectGarbage();
  return process.memoryUsage().heapUsed;
}
