import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTellOnce } from "./tell-once.ts";

test("an address that the client would refuse is told in one sentence", () => {
  const { status, stderr } = spawnSync(process.execPath, [join(import.meta.dirname, "start.ts")], {
    encoding: "utf8",
    env: { ...process.env, DESKTOP_START_URL: "localhost:9999" },
    timeout: 60_000,
  });
  expect(stderr).toMatch(/^DESKTOP_START_URL must [^\n]*\n$/);
  expect(status).toBe(1);
});

test("a retry is told once, a new reason and what isn't logged each time", () => {
  const tell = createTellOnce();
  const failed = (attempt: number, error: string) =>
    `[desktop-main] main window load failed {\n  attempt: ${attempt},\n  error: '${error}'\n}\n`;
  const address = "\n  Open it in any browser:  http://127.0.0.1:4700/\n\n";
  expect(tell(failed(1, "refused"))).toBe(failed(1, "refused"));
  expect(tell(failed(2, "refused") + address)).toBe(address);
  expect(tell(failed(3, "refused") + failed(4, "timed out") + address)).toBe(failed(4, "timed out") + address);
});
