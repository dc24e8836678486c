/*
 * Checks the clean-up against real process ids: one of a program that has already ended, and the
 * test's own.
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { makeRunFolder } from "./make-run-folder.ts";

test("a service removes the folders of killed services, but not those of running ones", async () => {
  const parent = mkdtempSync(join(tmpdir(), "runs-"));
  onTestFinished(() => rmSync(parent, { recursive: true }));
  // spawnSync returns only after the program has exited, so its id no longer belongs to it.
  const { pid } = spawnSync(process.execPath, ["--version"]);
  const running = await makeRunFolder(parent, "service");
  // The inner folder makes sure that removal also works on a folder with content.
  mkdirSync(join(parent, `service-${pid}-abc`, "deep"), { recursive: true });
  const next = await makeRunFolder(parent, "service");
  expect(readdirSync(parent).sort()).toEqual([running, next].map((path) => basename(path)).sort());
});
