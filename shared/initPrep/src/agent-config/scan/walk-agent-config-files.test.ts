import { readdirSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { runUntilStopped } from "@orvane/forgebay-core/stop-signal";
import { expect, test } from "vitest";
import { createTestProject } from "../../testing/create-test-project.ts";
import { copyAgentConfigPath } from "../staging/copy-agent-config-path.ts";
import { walkAgentConfigFiles } from "./walk-agent-config-files.ts";

test("a long way ends when it is stopped", async () => {
  const { root, write } = createTestProject();
  write({ a: "", b: "", c: "" });
  const controller = new AbortController();
  const found: string[] = [];
  const walking = runUntilStopped(controller.signal, async () => {
    for await (const { relativePath } of walkAgentConfigFiles({ sourcePath: root, onWarning: () => {} })) {
      found.push(relativePath);
      if (relativePath === "b") controller.abort(new Error("stopped"));
    }
  });
  await expect(walking).rejects.toThrow("stopped");
  expect(found).toEqual(["", "c", "b"]);
});

test("what is deleted on the way is passed over", async () => {
  const { root, write } = createTestProject();
  write({ "skills/a": "", "skills/c": "" });
  symlinkSync("gone", join(root, "skills/b"));
  const copy = (sourcePath: string) =>
    copyAgentConfigPath({
      sourcePath,
      destinationPath: join(root, "copy"),
      inventoryAccumulator: null,
      inventoryDisplayPath: "",
      inventoryKind: "file",
      onWarning: () => rmSync(join(root, "skills/a")),
    });
  await copy(join(root, "skills"));
  expect(readdirSync(join(root, "copy"))).toEqual(["c"]);
  await expect(copy(join(root, "skills/a"))).rejects.toThrow("ENOENT");
});
