/*
 * Checks that a newly started client presents its workbench and that the page gets the expected
 * versions over the bridge.
 */
import { expect, test } from "vitest";
import { startClient } from "./support/start-client.ts";

test("the workbench comes up and talks to the client", async () => {
  await using client = await startClient();
  const page = await client.presented();
  expect(await client.controls.evaluate(page, "desktopRuntime.getCompatibility()")).toEqual({
    appVersion: "1.0.0",
    bridgeContractVersion: 66,
  });
});
