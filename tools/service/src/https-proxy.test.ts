import { once } from "node:events";
import { request } from "node:http";
import { type AddressInfo, createServer } from "node:net";
import { text } from "node:stream/consumers";
import { expect, onTestFinished, test } from "vitest";
import { createHttpsProxy } from "./https-proxy.ts";

test("connects the service's hosts to this computer, and all others through an outer proxy or directly", async () => {
  const server = createServer((socket) => socket.end("found")).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const outer = await createHttpsProxy([["outside.example", port]], "");
  onTestFinished(outer.close);
  const proxy = await createHttpsProxy([[".ours.example", port]], `http://me:secret@127.0.0.1:${outer.port}`);
  onTestFinished(proxy.close);

  const ask = async (path: string): Promise<string> => {
    const asking = request({ host: "127.0.0.1", port: proxy.port, method: "CONNECT", path }).end();
    const [{ statusCode }, socket, head] = await once(asking, "connect");
    return statusCode === 200 ? head + (await text(socket)) : String(statusCode);
  };
  expect(await ask("app.ours.example:443")).toBe("found");
  expect(await ask("outside.example:443")).toBe("found");
  expect(await ask(`127.0.0.1:${port}`)).toBe("found");
  expect(await ask("127.0.0.1:1")).toBe("502");
});
