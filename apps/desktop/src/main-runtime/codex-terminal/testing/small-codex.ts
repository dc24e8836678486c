/**
 * Stands in for the CLI where a test needs what that never does. Every line that is typed goes to the machine as a frame,
 * and every frame that comes from there is shown. "pour N" shows N bytes, "exit N" ends it.
 */
import { createInterface } from "node:readline";
import { WebSocket } from "ws";

const read = (option: string) => process.argv[process.argv.indexOf(option) + 1] ?? "";
const token = process.env[read("--remote-auth-token-env")];
const socket = new WebSocket(read("--remote"), { headers: { authorization: `Bearer ${token}` } });
socket.on("open", () => console.log(process.argv.includes("resume") ? `Resumed ${read("resume")}.` : "Begun."));
socket.on("message", (data) => console.log(String(data)));
socket.on("error", ({ message }) => console.log(message));
socket.on("close", (code) => console.log(`Closed with ${code}.`));

createInterface({ input: process.stdin }).on("line", (line) => {
  const [, order, count] = /^(exit|pour) (\d+)$/.exec(line) ?? [];
  if (order === "exit") process.exit(Number(count));
  else if (order === "pour") process.stdout.write("0123456789".repeat(Number(count) / 10));
  else socket.send(line);
});
