import { once } from "node:events";
import { createServer } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";

/** A port that no sign-in uses. It lies between the two to which ChatGPT sends browsers. */
const TURN_PORT = 1456;

/**
 * Makes tests that sign in to ChatGPT in a browser wait for one another, also those of other test runs on this
 * computer: a third sign-in at the same time finds no free port.
 */
export async function takeChatGptTurn(): Promise<AsyncDisposable> {
  for (;;) {
    const server = createServer().listen(TURN_PORT, "127.0.0.1");
    const isTaken = await once(server, "listening").then(
      () => true,
      () => false,
    );
    if (isTaken) return server;
    await sleep(100);
  }
}
