/*
 * Runs the diagnostics collector twice with a fake command runner and a real temporary folder as
 * the bundle: once where most parts have their facts, and once where the folder is gone and the
 * commands give errors or oversized output.
 */
import { chmodSync, mkdtempSync, rmdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { collectDesktopUpdaterDiagnostics } from "./collect-desktop-updater-diagnostics.ts";

const PROCESSES = `PID PPID STARTED COMMAND
1 0 Mon /sbin/launchd
7 1 Mon /Volumes/Old/OrvaneSparkleUpdater --bundle-path /Volumes/Old
8 1 Mon /Library/Caches/org.sparkle-project.Sparkle/Autoupdate
`;

test("each part of the diagnostics has its facts, or says why they are missing", async () => {
  const bundlePath = mkdtempSync(join(tmpdir(), "bundle-"));
  chmodSync(bundlePath, 0o755);
  const collect = (answers: Record<string, string | Error>) =>
    collectDesktopUpdaterDiagnostics({
      bundlePath,
      async run(command) {
        // Answers are keyed by the last part of the program's path, so /usr/bin/id reads
        // answers.id. A program without an answer exits with 64, as log does in the first call.
        const stdout = answers[command.split("/").at(-1)!] ?? "";
        if (stdout instanceof Error) throw stdout;
        return stdout ? { exitCode: 0, stdout, stderr: "" } : { exitCode: 64, stdout, stderr: "not permitted\n" };
      },
    });

  const uid = process.getuid?.();
  expect(await collect({ id: "staff admin\n", ps: PROCESSES })).toContain(`
== App bundle ==
path: ${bundlePath}
owner uid: ${uid}, mode: 755
current uid: ${uid}
admin: yes

== Updater processes ==
PID PPID STARTED COMMAND
7 1 Mon /Volumes/Old/OrvaneSparkleUpdater --bundle-path /Volumes/Old
8 1 Mon /Library/Caches/org.sparkle-project.Sparkle/Autoupdate

== Sparkle system log (last 2h) ==
log show failed: /usr/bin/log exited with code 64.
not permitted`);

  rmdirSync(bundlePath);
  // The log has the 5 characters of "first" and then 524288 of x, so cutting at the front removes
  // just that word.
  const text = await collect({ id: new Error("no id"), log: `first${"x".repeat(524_288)}\n`, ps: "PID\n1 launchd\n" });
  expect(text).toMatch(/\nstat failed: ENOENT.*\ncurrent uid: \d+\nid -Gn failed: no id\n\n/);
  expect(text).toContain("\nPID\n(none)\n");
  expect(text).toMatch(/\n\[kept the last 524288 characters\]\nx{524288}$/);
});
