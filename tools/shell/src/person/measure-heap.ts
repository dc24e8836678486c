import { getHeapCodeStatistics, setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

/**
 * Bytes that the client still needs after garbage collection, without compiled code: it grows while functions are used.
 */
export function measureHeap(): number {
  setFlagsFromString("--expose-gc");
  const collectGarbage: () => void = runInNewContext("gc");
  collectGarbage();
  const { bytecode_and_metadata_size, code_and_metadata_size } = getHeapCodeStatistics();
  return process.memoryUsage().heapUsed - bytecode_and_metadata_size - code_and_metadata_size;
}
