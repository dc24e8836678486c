/*
 * Packs a folder with large, executable and linked files, unpacks the result with the system's
 * tar, and compares both folders. A missing folder has to fail with tar's own message.
 */
import { randomBytes } from "node:crypto";
import { chmodSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { gunzipSync } from "node:zlib";
import { expect, test } from "vitest";
import { runCommand } from "../../git/run-command.ts";
import { createTestProject } from "../../testing/create-test-project.ts";
import { createTarGz } from "./create-tar-gz.ts";

test("tar unpacks the archive exactly as the folder was", async () => {
  const { root, write } = createTestProject();
  const stagingRoot = join(root, "staging");
  // Both large files exceed three chunks of 512 KiB, one compressible, one random. `machine/x`
  // just creates the folder to unpack into, hence the `--exclude=x` below.
  write({ "staging/deep/run.sh": "#!/bin/sh\n", "staging/text": "again and again ".repeat(100_000), "machine/x": "" });
  writeFileSync(join(stagingRoot, "packed"), randomBytes(1_700_000));
  chmodSync(join(stagingRoot, "deep/run.sh"), 0o750);
  symlinkSync("deep/run.sh", join(stagingRoot, "link"));

  const archive = await buffer(createTarGz({ stagingRoot }));
  // The archive is a single gzip stream: some programs read only the first one in a file.
  expect(archive.readUInt32LE(archive.length - 4)).toBe(gunzipSync(archive).length);
  writeFileSync(join(root, "archive"), archive);
  await runCommand("tar", ["-xzpf", join(root, "archive"), "-C", join(root, "machine")]);
  // Compares modes too, which `diff` ignores. `diff` in turn finds files that the archive lacks.
  await runCommand("tar", ["-df", join(root, "archive"), "-C", stagingRoot]);
  await runCommand("diff", ["-r", "--no-dereference", "--exclude=x", stagingRoot, join(root, "machine")]);

  await expect(buffer(createTarGz({ stagingRoot: join(root, "gone") }))).rejects.toThrow("No such file");
});
