import { spawn } from "node:child_process";
import { once } from "node:events";
import { expect, test } from "vitest";
import { createPortFinder } from "./create-port-finder.ts";

/** They open and close files all the time, as a program does that starts. */
const SERVERS = `
  const { closeSync, openSync } = require("node:fs");
  const { createServer } = require("node:http");
  const openFiles = () => Array.from({ length: 30 }, () => openSync(process.execPath));
  let files = openFiles();
  const listen = (host) => new Promise((resolve) => {
    const server = createServer((_, answer) => answer.end()).listen(0, host, () => resolve(server.address().port));
  });
  Promise.all(["127.0.0.9", "127.0.0.8", undefined].map(listen)).then((ports) => {
    console.log(ports.join());
    setInterval(() => {
      files.forEach(closeSync);
      files = openFiles();
    });
  });`;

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

  for (let look = 0; look < 20; look++) {
    const found = await createPortFinder({ address: "127.0.0.9", mark })();
    expect(found.map(({ port }) => port)).toEqual([own!, everywhere!].sort((a, b) => a - b));
  }
});
