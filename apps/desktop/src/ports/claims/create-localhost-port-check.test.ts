import { once } from "node:events";
import { holdTestPort } from "@orvane/forgebay-core/testing/hold-test-port";
import { expect, test } from "vitest";
import { createLocalhostPortCheck } from "./create-localhost-port-check.ts";

const check = createLocalhostPortCheck({ editorPorts: [29_997], platform: "linux" });

test.each(["0.0.0.0", "::", "127.0.0.1", "::1"])("a server on %s has its port until it ends", async (host) => {
  const { port, server } = await holdTestPort(host);
  await expect(check(port)).rejects.toMatchObject({ code: "EADDRINUSE" });
  server.close();
  await once(server, "close");
  await check(port);
});

test("nobody gets the editor's port, free or not", async () => {
  await expect(check(29_997)).rejects.toMatchObject({ code: "EDITOR_PORT" });
});
