/*
 * Asks findMachineFolder for one instance's folder, first with a folder and then with a link at
 * the same place below /var/tmp, while HOME points at a temporary folder.
 */
import { chownSync, mkdirSync, mkdtempSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { findMachineFolder } from "./find-machine-folder.ts";

test("an earlier machine stays where its files say, unless another user has that place", () => {
  const home = mkdtempSync(join(tmpdir(), "home-"));
  const instanceId = `inst-${crypto.randomUUID()}`;
  const former = `/var/tmp/orvane-${instanceId}`;
  onTestFinished(() => {
    vi.unstubAllEnvs();
    vi.restoreAllMocks();
    for (const path of [home, former]) rmSync(path, { recursive: true, force: true });
  });
  vi.stubEnv("HOME", home);
  // Under root, the test pretends to be user 4242, since root's machines go below /var/lib rather
  // than HOME.
  const uid = process.getuid!() || 4242;
  vi.spyOn(process, "getuid").mockReturnValue(uid);
  mkdirSync(former);
  chownSync(former, uid, process.getgid!());
  expect(findMachineFolder(instanceId)).toBe(former);
  rmSync(former, { recursive: true });
  symlinkSync(home, former);
  // Thirteen characters are "inst-" and the first eight of the UUID.
  expect(findMachineFolder(instanceId)).toBe(join(home, "orvane-machines", instanceId.slice(0, 13)));
});
