/*
 * Checks how a start fails and what it prints. The first three tests run start.ts as a process of
 * its own and compare its exit code and stderr. They fail in the order of its checks, which are
 * settings, writable folders and programs, all before the build. The last two call installPrograms
 * and the log filter in this process.
 */
import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { installPrograms } from "./install-programs.ts";
import { createTellOnce } from "./tell-once.ts";

test.each([
  ["DESKTOP_START_URL=localhost:9999", "DESKTOP_START_URL must "],
  ["CONVEX_URL=http://127.0.0.1:3210", "The repository's env files can't be used: Unsupported Convex URL"],
])("reports in one line that the client would refuse %s", (setting, beginning) => {
  const repository = mkdtempSync(join(tmpdir(), "start-"));
  // npm_package_json below points into this folder, so the start reads this .env.local.
  writeFileSync(join(repository, ".env.local"), setting);
  const { status, stderr } = spawnSync(process.execPath, [join(import.meta.dirname, "start.ts")], {
    encoding: "utf8",
    env: { ...process.env, npm_package_json: join(repository, "apps/desktop/package.json") },
    timeout: 60_000,
  });
  rmSync(repository, { recursive: true });
  // The empty last element proves that stderr is a single line ending in a newline, without a
  // stack trace.
  expect(stderr.split("\n")).toEqual([expect.stringContaining(beginning), ""]);
  expect(status).toBe(1);
});

test("reports in one line that nothing can be written in the home folder", () => {
  // /dev/null is a device, so no folder can be made below it, even by root.
  const { status, stderr } = spawnSync(process.execPath, [join(import.meta.dirname, "start.ts")], {
    encoding: "utf8",
    env: { ...process.env, HOME: "/dev/null" },
    timeout: 60_000,
  });
  expect(stderr).toMatch(/^Orvane can't write in \/dev\/null\/.+: not a directory\.\n$/);
  expect(status).toBe(1);
});

test("names all missing programs in one command", () => {
  const folder = mkdtempSync(join(tmpdir(), "start-"));
  // Keeps a start as root from installing them.
  writeFileSync(join(folder, "apt-get"), "#!/bin/sh\nexit 1", { mode: 0o755 });
  const { status, stderr } = spawnSync(process.execPath, [join(import.meta.dirname, "start.ts")], {
    encoding: "utf8",
    env: { CI: "1", HOME: folder, ORVANE_CHROMIUM: "chromium", PATH: folder },
    timeout: 60_000,
  });
  rmSync(folder, { recursive: true });
  // gcc and libc6-dev are in the second list that start.ts passes, so the command has them but the
  // first sentence doesn't.
  expect(stderr).toBe(
    "Orvane needs openssh-client and openssl. On Debian: sudo apt-get install openssh-client openssl gcc libc6-dev\n",
  );
  expect(status).toBe(1);
});

test("installs no packages that Debian only recommends, such as avahi", () => {
  const folder = mkdtempSync(join(tmpdir(), "start-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Appends the arguments of each call as one line, so the file shows the calls' order and
  // options.
  writeFileSync(join(folder, "apt-get"), `#!/bin/sh\necho "$*" >> "${folder}/asked"`, { mode: 0o755 });
  vi.stubEnv("PATH", folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  using _root = vi.spyOn(process, "getuid").mockReturnValue(0);
  installPrograms(["curl"]);
  expect(readFileSync(join(folder, "asked"), "utf8")).toBe("-qq update\n-qq install -y --no-install-recommends curl\n");
});

test("prints a repeated log message once, but each new reason and all other output", () => {
  const tell = createTellOnce();
  const failed = (attempt: number, error: string) =>
    `[desktop-windows] main window load failed {\n  attempt: ${attempt},\n  error: '${error}'\n}\n`;
  const address = "\n  Open it in any browser:  http://127.0.0.1:4700/\n\n";
  expect(tell(failed(1, "refused"))).toBe(failed(1, "refused"));
  // Digits count as 0, so attempts 1 and 2 are the same message. The address doesn't begin with a
  // [tag], so it stays.
  expect(tell(failed(2, "refused") + address)).toBe(address);
  expect(tell(failed(3, "refused") + failed(4, "timed out") + address)).toBe(failed(4, "timed out") + address);
});
