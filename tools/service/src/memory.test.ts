/*
 * Reads a broken memory file from a temporary folder and checks both what is left on disk and what
 * was printed.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { readMemory } from "./memory.ts";

test("a damaged memory file is kept and reported, without printing its key", () => {
  const folder = mkdtempSync(join(tmpdir(), "memory-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const tell = vi.spyOn(console, "error").mockReturnValue();
  // The missing quote before the secret makes JSON.parse throw, and its error may quote this text.
  writeFileSync(join(folder, "memory.json"), '{"tokenKey":secret');

  expect(readMemory(join(folder, "memory.json"))).toEqual({ key: expect.any(String), model: {} });
  const [keptAs, ...others] = readdirSync(folder);
  expect(others).toEqual([]);
  expect(readFileSync(join(folder, keptAs!), "utf8")).toContain("secret");
  // Exactly one call with one argument: passing the error along as a second one would fail here.
  expect(tell.mock.calls).toEqual([[expect.stringContaining(keptAs!)]]);
  expect(String(tell.mock.calls)).not.toContain("secret");
});
