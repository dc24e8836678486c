import { fork } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";

/** Runs a script of this folder in a process of its own, until disposed. `said` is the first message that it sends. */
export async function startPart<Said>(name: string, input: object = {}): Promise<Disposable & { said: Said }> {
  const child = fork(join(import.meta.dirname, `${name}.ts`), [JSON.stringify(input)]);
  const failed = once(child, "exit").then(([code]) => {
    throw new Error(`${name} has ended with ${code}.`);
  });
  failed.catch(() => {});
  const [said] = (await Promise.race([once(child, "message"), failed])) as [Said];
  return {
    said,
    [Symbol.dispose]() {
      if (child.connected) child.disconnect();
    },
  };
}
