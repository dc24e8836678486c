import { execFileSync } from "node:child_process";
import { mkdirSync } from "node:fs";
import { onTestFinished, type TestContext } from "vitest";

/** Puts a disk of 500 kB in a folder's place until the test ends; skips the test where that isn't allowed. */
export function mountSmallDisk(path: string, skip: TestContext["skip"]): void {
  mkdirSync(path, { recursive: true });
  try {
    execFileSync("mount", ["-t", "tmpfs", "-o", "size=500k", "tmpfs", path], { stdio: "ignore" });
  } catch {
    skip("Only root can make a small disk.");
  }
  onTestFinished(() => void execFileSync("umount", [path]));
}
