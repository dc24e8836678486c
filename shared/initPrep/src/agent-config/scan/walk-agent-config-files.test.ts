import { rmSync } from "node:fs";
import { join } from "node:path";
import { runUntilStopped } from "@orvane/forgebay-core/stop-signal";
import { expect, test } from "vitest";
import { createTestProject } from "../../testing/create-test-project.ts";
import { walkAgentConfigFiles } from "./walk-agent-config-files.ts";

test("what is deleted on the way is passed over, and a long way ends when it is stopped", async () => {
  const { root, write } = createTestProject();
  write({ a: "", b: "", c: "", d: "" });
  const controller = new AbortController();
  const found: string[] = [];
  const walking = runUntilStopped(controller.signal, async () => {
    for await (const { relativePath } of walkAgentConfigFiles({ sourcePath: root, onWarning: () => {} })) {
      found.push(relativePath);
      if (relativePath === "d") rmSync(join(root, "c"));
      if (relativePath === "b") controller.abort(new Error("stopped"));
    }
  });
  await expect(walking).rejects.toThrow("stopped");
  expect(found).toEqual(["", "d", "b"]);
  await expect(walkAgentConfigFiles({ sourcePath: join(root, "c"), onWarning: () => {} }).next()).rejects.toThrow(
    "ENOENT",
  );
});
