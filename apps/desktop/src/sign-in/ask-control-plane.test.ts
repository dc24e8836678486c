/*
 * Tests requests to the control plane against a local HTTP server, where the path decides the kind
 * of answer: a redirect, a long failure, an endless stream or an answer that never finishes. The
 * tests share `heard`, the list of requested paths, and the first one expects to find only its own
 * request there, so it has to stay first.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { askControlPlane } from "./ask-control-plane.ts";

const heard: string[] = [];
const server = createServer(async (request, response) => {
  heard.push(request.url!);
  const body = await text(request);
  if (request.url === "/moved") response.writeHead(307, { location: "/stranger" }).end();
  if (request.url === "/stranger") response.end("a session");
  if (request.url === "/broken") response.writeHead(500).end(`No session for ${body}${".".repeat(9_999)}`);
  if (request.url === "/slow") response.write("A session");
  if (request.url === "/endless") Readable.from(endlessly("x".repeat(65_536))).pipe(response);
});
beforeAll(async () => {
  // Port 0 lets the system choose a free port, which `ask` reads from the server.
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
});
afterAll(() => {
  server.close();
  // Ends connections that are still open, such as that of "/slow", whose answer is never finished.
  server.closeAllConnections();
});

function* endlessly(part: string) {
  for (;;) yield part;
}

function ask(path: string) {
  const url = new URL(path, `http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  return askControlPlane(url, { method: "POST", headers: {}, body: { token: "my-secret" }, secrets: ["my-secret"] });
}

test("a redirect of the control plane isn't followed", async () => {
  expect(await ask("/moved")).toEqual({ isOk: false, status: 307, text: "" });
  expect(heard).toEqual(["/moved"]);
});

test("the text of a failure contains no secret that was sent, and is cut off when it is long", async () => {
  const { text } = await ask("/broken");
  expect(text).toMatch(/^No session for \{"token":"\(left out\)"\}\.{1000}/);
  expect(text.length).toBeLessThan(3_000);
  expect((await ask("/endless")).text.length).toBeLessThan(2_000_000);
});

test("a request times out if its answer never ends", async () => {
  // Other timers stay real, since the loop below needs `setImmediate`.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  // The expectation is attached before the clock moves, so that the rejection doesn't go
  // unhandled.
  const answer = expect(ask("/slow")).rejects.toThrow("Control plane request timed out after 120000ms.");
  // Waits until the server has the request, so that the timeout strikes while the answer is being
  // read or awaited.
  while (!heard.includes("/slow")) await new Promise(setImmediate);
  await vi.advanceTimersByTimeAsync(120_000);
  await answer;
});
