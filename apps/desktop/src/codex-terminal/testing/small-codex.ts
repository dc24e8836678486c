/**
 * Stands in for the CLI where a test needs behaviour that the real one doesn't have. Sends every typed line to the
 * machine as a frame, and prints every frame from there. "pour N" prints N bytes, "copy TEXT" makes the terminal copy a
 * text, "exit N" ends it, and "picture PATH" sends a message with a local picture and prints its path on the machine.
 */
import { createInterface } from "node:readline";
import { WebSocket } from "ws";

const read = (option: string) => process.argv[process.argv.indexOf(option) + 1] ?? "";
const token = process.env[read("--remote-auth-token-env")];
const socket = new WebSocket(read("--remote"), { headers: { authorization: `Bearer ${token}` } });
const answers = new Map<unknown, (frame: { params: never; result: never }) => void>();
socket.on("open", () => console.log(process.argv.includes("resume") ? `Resumed ${read("resume")}.` : "Begun."));
socket.on("message", (data) => {
  const frame = JSON.parse(String(data));
  const take = answers.get(frame.id ?? frame.method);
  if (take) take(frame);
  else if (answers.size === 0) console.log(String(data));
});
socket.on("error", ({ message }) => console.log(message));
socket.on("close", (code) => console.log(`Closed with ${code}.`));

const orders: Record<string, (value: string) => unknown> = {
  copy: (text) => process.stdout.write(`\x1b]52;c;${btoa(text)}\x07`),
  exit: (code) => process.exit(Number(code)),
  pour: (count) => process.stdout.write("0123456789".repeat(Number(count) / 10)),
  async picture(path) {
    await call("initialize", { clientInfo: { name: "small", version: "1" } });
    socket.send(JSON.stringify({ method: "initialized" }));
    const { thread } = (await call("thread/start", {})).result as { thread: { id: string } };
    const said = hear("item/started");
    void call("turn/start", { threadId: thread.id, input: [{ type: "localImage", path }] });
    const { item } = (await said).params as { item: { content: { path: string }[] } };
    console.log(`The machine has it at ${item.content[0]?.path}.`);
  },
};
createInterface({ input: process.stdin }).on("line", (line) => {
  const [order = "", value = ""] = line.split(" ");
  if (Object.hasOwn(orders, order)) orders[order]!(value);
  else socket.send(line);
});

function call(method: string, params: object) {
  socket.send(JSON.stringify({ id: method, method, params }));
  return hear(method);
}

function hear(id: string): Promise<{ params: never; result: never }> {
  return new Promise((resolve) => answers.set(id, resolve));
}
