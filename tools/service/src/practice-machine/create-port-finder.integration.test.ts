/*
 * Runs the port finder against real servers on loopback addresses. The first test starts a marked
 * child process with four servers and checks which of their ports count, with the mark and without
 * it. The second keeps its servers in this process and follows one finder over several looks,
 * since the finder remembers when it first saw a socket and what it learned about it.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, test, vi } from "vitest";
import { createPortFinder } from "./create-port-finder.ts";

/** Each run of this test has its own address: as root, runs at the same address would find each other's ports. */
const ADDRESS = `127.9.${(process.pid >> 8) & 255}.${process.pid & 255}`;

/** Servers that open and close files all the time, as a starting program does. */
const SERVERS = `
  const { closeSync, openSync } = require("node:fs");
  const { createServer } = require("node:http");
  const openFiles = () => Array.from({ length: 30 }, () => openSync(process.execPath));
  let files = openFiles();
  const listen = (host, index) => new Promise((resolve) => {
    createServer((_, answer) => answer.end()).listen(Number(process.argv[1]) + index, host, resolve);
  });
  // This server sends a greeting first, as mail servers do, and crashes if the connection is reset.
  const talker = require("node:net").createServer((socket) => {
    socket.write("220 Ready\\r\\n");
    socket.once("data", () => socket.end(Buffer.alloc(1_000_000)));
  });
  const talk = new Promise((resolve) => talker.listen(Number(process.argv[1]) + 3, "${ADDRESS}", resolve));
  Promise.all([talk, ...["${ADDRESS}", undefined, "127.0.0.8"].map(listen)]).then(() => {
    console.log("ready");
    setInterval(() => {
      files.forEach(closeSync);
      files = openFiles();
    });
  });`;

const testOnLinux = test.runIf(process.platform === "linux");

testOnLinux("a machine's ports are those at its address, and those on all interfaces", async ({ signal }) => {
  const mark = `port-finder-${process.pid}`;
  // Stays between 20000 and 29999, below the ports that the system chooses, so the finder connects
  // at its first look. Process 12345 gets 22345, and its servers use 22345 to 22348.
  const port = 20_000 + (process.pid % 10_000);
  using child = spawn(process.execPath, ["-e", SERVERS, String(port)], {
    env: { MARK: mark },
    stdio: ["ignore", "pipe", "inherit"],
    signal,
    killSignal: "SIGKILL",
  });
  // An abort through `signal` emits "error" on the child, which would be thrown if nobody
  // listened.
  child.on("error", () => {});
  await once(child.stdout, "data");

  // The child's open files change all the time, so one look could succeed by luck. Each look has a
  // new finder, as an old one would answer from memory. `port + 2` is missing because it listens
  // at another loopback address.
  for (let look = 0; look < 20; look++) {
    const found = await createPortFinder({ address: ADDRESS, mark })();
    expect(found.map((each) => each.port)).toEqual([port, port + 1, port + 3]);
  }
  // Without the mark in their environment, only root's programs at the machine's own address count.
  const found = await createPortFinder({ address: ADDRESS, mark: `${mark} hidden` })();
  expect(found.map((each) => each.port)).toEqual(process.getuid!() === 0 ? [port, port + 3] : []);
});

testOnLinux(
  "waits before it connects to a port that the system chose, and detects HTTP even if the page is slow",
  async () => {
    const answerLate = (_: unknown, answer: ServerResponse) => void setTimeout(() => answer.end(), 3_000);
    // With a listener for "checkContinue", Node doesn't send "100 Continue" itself, so the client
    // gets nothing at all for three seconds.
    await using server = createServer(answerLate).on("checkContinue", answerLate).listen(0, ADDRESS);
    // `builder` answers "100 Continue" at once, then builds its page. It would stop if the connection closed.
    const built = Promise.withResolvers<boolean>();
    await using builder = createServer((_, answer) => {
      // "close" comes after a finished answer and after a broken connection alike;
      // `writableFinished` tells them apart.
      answer.once("close", () => built.resolve(answer.writableFinished));
      setTimeout(() => answer.end(), 6_000);
    }).listen(0, ADDRESS);
    const onConnection = vi.fn();
    server.on("connection", onConnection);
    await Promise.all([server, builder].map((each) => once(each, "listening")));
    // The servers belong to this very process, so the mark is something that its own environment
    // contains.
    const findPorts = createPortFinder({ address: ADDRESS, mark: "PATH=" });
    const { port } = server.address() as AddressInfo;
    const find = async () => (await findPorts()).find((each) => each.port === port);
    expect(await find()).toBeUndefined();
    expect(onConnection).not.toHaveBeenCalled();
    // Moves only the clock, which makes the port count as settled. Timers still run in real time,
    // so the answer stays slower than the finder's patience of two seconds.
    vi.spyOn(Date, "now").mockReturnValue(Date.now() + 5_000);
    expect(await find()).toMatchObject({ appProtocol: null });
    // The finder's first connection is still open and fills in the protocol when the answer comes.
    await vi.waitFor(async () => expect(await find()).toMatchObject({ appProtocol: "http" }));
    expect(await built.promise).toBe(true);
  },
);
