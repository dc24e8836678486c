import { spawn } from "node:child_process";
import { once } from "node:events";
import { expect, test } from "vitest";
import { createPortFinder } from "./create-port-finder.ts";

const SERVERS = `
  const { createServer } = require("node:http");
  const listen = (host) => new Promise((resolve) => {
    const server = createServer((_, answer) => answer.end()).listen(0, host, () => resolve(server.address().port));
  });
  Promise.all(["127.0.0.9", "127.0.0.8", undefined].map(listen)).then((ports) => console.log(ports.join()));`;

test("a machine's ports are those at its address, and those that are open everywhere", async ({ signal }) => {
  const mark = `port-finder-${process.pid}`;
  using child = spawn(process.execPath, ["-e", SERVERS], {
    env: { MARK: mark },
    stdio: ["ignore", "pipe", "inherit"],
    signal,
    killSignal: "SIGKILL",
  });
  child.on("error", () => {});
  const [line] = await once(child.stdout, "data");
  const [own, , everywhere] = String(line).trim().split(",").map(Number);

  const found = await createPortFinder({ address: "127.0.0.9", mark })();

  expect(found.map(({ port }) => port)).toEqual([own!, everywhere!].sort((a, b) => a - b));
});
