import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { createBoundedOAuthFetch } from "./create-bounded-oauth-fetch.ts";

test("follows redirects, but not for a request with the code of a sign-in", async () => {
  const visits: string[] = [];
  const server = createServer(({ method, url }, response) => {
    visits.push(`${method} ${url}`);
    if (url === "/elsewhere") response.end("{}");
    else response.writeHead(307, { location: "/elsewhere" }).end();
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const ask = createBoundedOAuthFetch(new AbortController().signal);

  expect((await ask(url)).status).toBe(200);
  await expect(ask(url, { method: "POST", body: new URLSearchParams({ code: "secret" }) })).rejects.toThrow(TypeError);
  expect(visits).toEqual(["GET /", "GET /elsewhere", "POST /"]);
});
