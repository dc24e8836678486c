/*
 * Checks that a running step keeps its turn file fresh and that the file is gone afterwards.
 */
import { existsSync, mkdtempSync, rmSync, statSync, utimesSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { inFileTurn } from "./in-file-turn.ts";

test("a long turn doesn't count as abandoned", async () => {
  const folder = mkdtempSync(join(tmpdir(), "turn-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, "turn");
  const { promise: isDone, resolve: finish } = Promise.withResolvers<void>();
  const turn = inFileTurn(path, () => isDone);
  // Backdates the file to 1970, as if abandoned. The retries cover the moment before it exists;
  // only a renewal can then make it recent.
  await vi.waitFor(() => utimesSync(path, 0, 0));
  await vi.waitFor(() => expect(Date.now() - statSync(path).mtimeMs).toBeLessThan(5_000));
  finish();
  await turn;
  expect(existsSync(path)).toBe(false);
});
