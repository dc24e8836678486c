/*
 * Starts a Node.js program with the environment from `preloadOwnLocalhost` and checks that its
 * servers answer on localhost inside it and on the machine's own address outside. The program
 * prints one line for each way to listen, and the test compares the lines. A second test checks,
 * as root, who can change the preloaded library.
 */
import { spawn, spawnSync } from "node:child_process";
import { connect } from "node:net";
import { expect, test, vi } from "vitest";
import { NOBODY } from "../practice-machine/start-postgres.ts";
import { preloadOwnLocalhost } from "./own-localhost.ts";

const PORT = 5173;

/** Listens with each of the given options, one after the other, and connects to itself. */
const PROGRAM = `
  const { connect, createServer } = require("node:net");
  const listen = (options) => new Promise((resolve) => {
    const server = createServer((socket) => socket.end("hello"));
    server.on("error", ({ code }) => resolve(code)).listen({ port: ${PORT}, ...options }, async () => {
      const answers = ["127.0.0.1", "::1"].map((host) => connect(${PORT}, host).toArray());
      resolve([String(await answers[0]), String(await answers[1])].join());
      if (!options.stays) server.close();
    });
  });
  (async () => {
    for (const options of JSON.parse(process.argv[1])) console.log(await listen(options));
    console.log("done");
  })();`;

test.skipIf(process.platform !== "linux")("a machine's servers have a localhost of their own", async ({ signal }) => {
  // Derived from the process id, so that test runs at the same time seldom share an address: id
  // 1234 gives 127.234.0.2.
  const address = `127.${200 + (process.pid % 50)}.0.2`;
  // While a server listens on IPv4 alone, an IPv6 server can use the same port, but a second IPv4 server can't.
  const apart = [{ host: "127.0.0.1", stays: true }, { host: "::", ipv6Only: true }, { host: "0.0.0.0" }];
  // The order matters: the server that stays open blocks only the last of the seven ways, hence
  // six greetings and one error below.
  const ways = [{}, { host: "localhost" }, { host: "0.0.0.0" }, { host: "::1" }, ...apart];
  // The open server keeps the child running, so `using` has to end it when the test is over.
  using child = spawn(process.execPath, ["-e", PROGRAM, JSON.stringify(ways)], {
    env: preloadOwnLocalhost(address),
    stdio: ["ignore", "pipe", "inherit"],
    signal,
    killSignal: "SIGKILL",
  });
  // Aborting through `signal` emits an error on the child, which would be thrown without a
  // listener.
  child.on("error", () => {});
  let output = "";
  child.stdout.setEncoding("utf8").on("data", (text) => {
    output += text;
  });
  await vi.waitFor(() => expect(output).toContain("done"));
  expect(output.split("\n").slice(0, ways.length)).toEqual([
    ...Array(ways.length - 1).fill("hello,hello"),
    "EADDRINUSE",
  ]);
  // This process has no preloaded library, so it reaches the server that stayed open at the
  // machine's real address.
  expect(String(await connect(PORT, address).toArray())).toBe("hello");
});

test.runIf(process.getuid?.() === 0)("root's machines load a library that only root can change", () => {
  const library = preloadOwnLocalhost("127.0.0.2").LD_PRELOAD!;
  // Runs as `NOBODY`, who must be able to read the library (`cat` gives 0) but not delete it (`rm`
  // gives 1). The root folder is one that this user can enter.
  const start = (program: string) => spawnSync(program, [library], { cwd: "/", uid: NOBODY, gid: NOBODY }).status;
  expect(["cat", "rm"].map(start)).toEqual([0, 1]);
});
