import { availableParallelism } from "node:os";

/** Maps some items at a time, for steps that each start a program. */
export async function mapInParallel<Item, Result>(
  items: readonly Item[],
  step: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  const waiting = items.entries();
  const work = async () => {
    for (const [index, item] of waiting) results[index] = await step(item);
  };
  await Promise.all(Array.from({ length: availableParallelism() }, work));
  return results;
}
