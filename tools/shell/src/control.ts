/*
 * Makes one control call to a running client, prints its result and exits with 1 when the client
 * can't be reached or the call fails.
 */
import { createControlClient, type RemoteControls } from "./control/connect-controls.ts";

// For a person at a terminal: `node control.ts <socket> chooseMenuItem File Quit`.
const [socket, call = "state", ...args] = process.argv.slice(2);
if (!socket) {
  console.error("Usage: node control.ts <socket> [control] [arguments, as text or JSON]");
  process.exit(2);
}
const client = createControlClient(socket);
await client.connect(AbortSignal.timeout(2_000)).catch(() => {
  console.error(`No client can be reached at ${socket}.`);
  process.exit(1);
});
const run = client.controls[call as keyof RemoteControls] as (...args: unknown[]) => Promise<unknown>;
try {
  const result = await run(...args.map(parse));
  if (typeof result === "string") console.log(result);
  else if (result !== undefined) console.dir(result, { depth: null });
} catch (error) {
  console.error((error as Error).message);
  // Sets the code without exiting, so that the socket is still closed below.
  process.exitCode = 1;
}
client.close();

/**
 * `5` becomes a number, while `File` is no JSON and stays text.
 */
function parse(arg: string): unknown {
  try {
    return JSON.parse(arg);
  } catch {
    return arg;
  }
}
