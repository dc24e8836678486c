import { once } from "node:events";
import { createServer } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";

/** Between the two ports to which ChatGPT sends browsers. No sign-in uses it. */
const TURN_PORT = 1456;

/**
 * Tests that sign in to ChatGPT in a browser wait for one another, whoever runs them on this computer: a third sign-in at
 * once finds no port.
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
