import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { expect, test } from "vitest";

test("an address that the client would refuse is told in one sentence", () => {
  const { status, stderr } = spawnSync(process.execPath, [join(import.meta.dirname, "start.ts")], {
    encoding: "utf8",
    env: { ...process.env, DESKTOP_START_URL: "localhost:9999" },
    timeout: 60_000,
  });
  expect(stderr).toMatch(/^DESKTOP_START_URL must [^\n]*\n$/);
  expect(status).toBe(1);
});
