import { availableParallelism } from "node:os";
import { runTogether } from "@orvane/forgebay-core/run-together";
import { throwIfStopped } from "@orvane/forgebay-core/stop-signal";

/** Maps several items at a time, for steps that each start a program. The first failure stops the other steps. */
export async function mapInParallel<Item, Result>(
  items: readonly Item[],
  step: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  const waiting = items.entries();
  const work = async () => {
    for (const [index, item] of waiting) {
      throwIfStopped();
      results[index] = await step(item);
    }
  };
  await runTogether(...Array.from({ length: availableParallelism() }, () => work));
  return results;
}
