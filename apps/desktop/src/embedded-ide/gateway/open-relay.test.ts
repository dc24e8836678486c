/*
 * Checks that `openRelay` puts its socket elsewhere when the runtime folder it is given is a
 * symlink.
 */
import { mkdtempSync, readdirSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openRelay } from "./open-relay.ts";

test("the socket isn't created in a runtime folder that is a symlink", async () => {
  const theirs = mkdtempSync(join(tmpdir(), "relay-"));
  onTestFinished(() => rmSync(theirs, { recursive: true }));
  const runtimeDirectory = join(theirs, "run");
  // The link points to its own parent, so a folder made through it would show up beside `run`.
  symlinkSync(theirs, runtimeDirectory);
  const relay = await openRelay({ maxConnections: 1, onConnection: (socket) => socket.destroy(), runtimeDirectory });
  onTestFinished(relay.close);
  expect(readdirSync(theirs)).toEqual(["run"]);
});
