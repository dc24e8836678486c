/*
 * Runs the relaunch with a real shell: a script takes the AppImage's place and a `sleep` that of
 * the old process. The script writes down its arguments, or "still running" if the process named
 * by the first one is alive, so one comparison covers both the order and the arguments.
 */
import { spawn } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { relaunchAppImageAfterExit } from "./relaunch-appimage-after-exit.ts";

test("the AppImage starts once the old process has ended, with the same arguments", async () => {
  vi.spyOn(console, "info").mockReturnValue();
  const folder = mkdtempSync(join(tmpdir(), "orvane relaunch "));
  const appImagePath = join(folder, "Orvane $1.AppImage");
  const output = join(folder, "started");
  const script = `#!/bin/sh
kill -0 "$1" 2>/dev/null && echo "still running" > "$0.new" || printf '%s\\n' "$@" > "$0.new"
mv "$0.new" '${output}'
`;
  writeFileSync(appImagePath, script, { mode: 0o755 });
  const old = spawn("sleep", ["60"]);
  // The quotes, `$HOME` and the empty last argument would be changed or lost if the shell parsed
  // them again.
  const args = [String(old.pid), "--no-sandbox", `it's "$HOME"`, ""];
  relaunchAppImageAfterExit({ appImagePath, args, pid: old.pid });
  old.kill();
  await vi.waitFor(() => expect(existsSync(output)).toBe(true));
  expect(readFileSync(output, "utf8")).toBe(`${args.join("\n")}\n`);
  rmSync(folder, { recursive: true });
});
