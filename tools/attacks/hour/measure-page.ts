/** Measures the memory that a page still uses after garbage collection. */
export async function measurePage(inspectorUrl: string): Promise<Record<"heap" | "nodes" | "listeners", number>> {
  const socket = new WebSocket(`ws://${new URL(inspectorUrl).searchParams.get("ws")}`);
  await new Promise((resolve, reject) => {
    socket.onopen = resolve;
    socket.onerror = () => reject(new Error("The page can't be inspected."));
  });
  try {
    const waiting = new Map<number, (result: unknown) => void>();
    socket.onmessage = ({ data }) => {
      const { id, result } = JSON.parse(String(data)) as { id?: number; result: unknown };
      if (id) waiting.get(id)?.(result);
    };
    let lastId = 0;
    const send = <Result>(method: string): Promise<Result> =>
      new Promise((resolve) => {
        waiting.set(++lastId, resolve as (result: unknown) => void);
        socket.send(JSON.stringify({ id: lastId, method }));
      });
    // Collects garbage twice: the page can free some objects only after the bridge script has freed its references.
    for (const _world of ["bridge", "page"]) await send("HeapProfiler.collectGarbage");
    const { usedSize } = await send<{ usedSize: number }>("Runtime.getHeapUsage");
    const { jsEventListeners, nodes } = await send<{ jsEventListeners: number; nodes: number }>(
      "Memory.getDOMCounters",
    );
    return { heap: usedSize, nodes, listeners: jsEventListeners };
  } finally {
    socket.close();
  }
}
