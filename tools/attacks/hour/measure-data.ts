import { readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Client } from "../../../apps/desktop/e2e/support/start-client.ts";

/** Types of V8's own data on code, which grows the longer a function is in use. */
const NOTES_ON_CODE = ["code", "hidden", "object shape"];

interface HeapSnapshot {
  snapshot: { meta: { node_fields: string[]; node_types: [string[], ...unknown[]] } };
  /** The fields of all objects, one after the other. */
  nodes: number[];
}

/** Bytes of the data that the client's main process still needs. */
export async function measureData({ controls }: Client): Promise<number> {
  const path = join(tmpdir(), `orvane-${process.pid}.heapsnapshot`);
  try {
    await controls.writeHeapSnapshot(path);
    const { nodes, snapshot }: HeapSnapshot = JSON.parse(readFileSync(path, "utf8"));
    const { node_fields: fields, node_types: types } = snapshot.meta;
    const [type, size] = [fields.indexOf("type"), fields.indexOf("self_size")];
    let bytes = 0;
    for (let node = 0; node < nodes.length; node += fields.length) {
      if (!NOTES_ON_CODE.includes(types[0][nodes[node + type]!]!)) bytes += nodes[node + size]!;
    }
    return bytes;
  } finally {
    rmSync(path, { force: true });
  }
}
