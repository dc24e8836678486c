/*
 * Checks that a snapshot which arrives before a view subscribes is kept for it, and that a
 * subscriber who names a project gets just that project's.
 */
import { expect, test, vi } from "vitest";
import { openBridge } from "../testing/open-bridge.ts";

test("a view that opens late gets its project's latest snapshot", () => {
  const { load, page } = openBridge();
  const { desktopInit } = load();
  const snapshot = (phase: string, projectId?: string) => ({ phase, repo: { projectId } });
  page.send("desktop-init:local-prep-snapshot", snapshot("scan", "p1"));
  page.send("desktop-init:local-prep-snapshot", snapshot("review", " p1 "));

  const [ofProject, ofOther, ofAll] = [vi.fn(), vi.fn(), vi.fn()];
  desktopInit.subscribeLocalPrepSnapshot(ofProject, { projectId: " p1 " });
  desktopInit.subscribeLocalPrepSnapshot(ofOther, { projectId: "p2" });
  desktopInit.subscribeLocalPrepSnapshot(ofAll);
  // Delivered on subscribing: the latest snapshot, not the `scan` one before it. Ids match after
  // trimming.
  expect(ofProject.mock.calls).toEqual([[snapshot("review", " p1 ")]]);

  // Names no project, so it goes just to the subscriber without a filter, which got no replay of
  // the earlier ones.
  page.send("desktop-init:local-prep-snapshot", snapshot("nameless"));
  expect(ofProject).toHaveBeenCalledOnce();
  expect(ofOther).not.toHaveBeenCalled();
  expect(ofAll.mock.calls).toEqual([[snapshot("nameless")]]);
});
