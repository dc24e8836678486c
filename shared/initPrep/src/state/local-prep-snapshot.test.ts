/*
 * Checks what a page is shown of stored states, many of them incomplete or damaged on purpose.
 * `show` passes the stored fields through `parseLocalPrepState`, which fills the gaps, and then
 * through `createSnapshotFromState`, which derives values such as the hash and the progress. The
 * last two tables skip this path and call the upload counters and the start-up script setup
 * directly.
 */
import { expect, test } from "vitest";
import { createForkStartupScriptSetup } from "./fork-startup-script-setup.ts";
import { createSnapshotFromState } from "./local-prep-snapshot.ts";
import { parseLocalPrepState } from "./parse-local-prep-state.ts";
import { createUploadState, setUploadProgressState } from "./upload-progress.ts";

/**
 * Also what the parser is given beside the stored fields: a stored `repo` with the alias 7 still
 * has to come out as this one.
 */
const repo = {
  repoRoot: "/work/shop",
  projectId: "shop-1",
  alias: "shop",
  folderName: "shop",
  origin: "https://code.example/a/shop",
  originDefaultBranch: "main",
  normalizedOrigin: "code.example/a/shop",
  fingerprint: "shop-1",
};
const show = (stored: object) => createSnapshotFromState(parseLocalPrepState({ ...stored }, repo));

test("a state of an older client, or a damaged one, is still shown", () => {
  // More than the preview holds: the count stays 150, while the first 100 paths are shown and
  // marked as truncated.
  const paths = Array.from({ length: 150 }, (_, index) => `f${index}`);
  // Damage is mended value by value: the status "lost" becomes "queued", but the message beside it
  // is kept. The state has no instance type of its own, so the job's is used, trimmed. The hash
  // covers the configuration's JSON text, so a change in how that is parsed or written out changes
  // it.
  expect(
    show({
      phase: "awaiting_setup_review",
      repo: { alias: 7 },
      scanState: { databases: { status: "lost", latestMessage: "kept" } },
      dirtyWorktree: { copyLocalChanges: true, stagedPaths: paths },
      backendJob: { resourceConfigKey: " large " },
      upload: { status: "uploading" },
      warnings: [{ code: "a" }],
      shallowRepoWarnings: [{ code: "b" }],
      initialProjectConfiguration: { version: 1 },
    }),
  ).toMatchObject({
    version: 2,
    repo,
    resourceConfigKey: "large",
    scanState: { databases: { status: "queued", latestMessage: "kept" }, services: { status: "queued" } },
    dirtyWorktree: {
      copyLocalChanges: true,
      stagedPathCount: 150,
      stagedPathPreview: paths.slice(0, 100),
      untrackedPathCount: 0,
      pathPreviewTruncated: true,
    },
    upload: { status: "uploading", confirmedBytes: 0 },
    bundleOptions: { includeDatabaseDumps: true },
    warnings: [{ code: "a" }, { code: "b" }],
    initialProjectConfigurationHash: "2430f1a2ad2982d0067885488a4c89e21ad1d7c83b115ba8f1b20acc88dfaea8",
  });
  // The snapshot spreads both lists, which would throw for these values if the parser let them
  // through.
  expect(show({ warnings: null, shallowRepoWarnings: {} }).warnings).toEqual([]);
  // A blank instance type throws if it is the state's own, but becomes null if it came with the
  // service's job.
  expect(() => show({ resourceConfigKey: " " })).toThrow("Desktop local prep instance type is invalid.");
  expect(show({ backendJob: { resourceConfigKey: " " } }).resourceConfigKey).toBeNull();
});

test("the snapshot says which agent settings and conversations travel", () => {
  // The size "?" counts as 0, so the total is 5.
  const agentConfig = {
    items: [
      { id: "a", sizeBytes: 5 },
      { id: "b", sizeBytes: "?" },
    ],
    scannedAt: "then",
  };
  const agentThreadHistory = {
    items: [
      { id: "x", scope: "other_project", sizeBytes: 7, warning: { code: "big", details: [] } },
      { id: "y", sizeBytes: 2, title: 3 },
    ],
    totalSizeBytes: 9,
    scanWarnings: [{}],
  };
  // An item is selected by `true` alone, so "yes" leaves `y` out and 7 of the 9 bytes are
  // selected. The id `gone` has no item and disappears from the selection.
  const snapshot = show({
    agentConfig,
    agentConfigSelection: { a: true, gone: true },
    agentThreadHistory,
    agentThreadHistorySelection: { x: true, y: "yes" },
  });
  expect(snapshot).toMatchObject({
    agentConfig: {
      items: [
        { id: "a", selected: true, label: null },
        { id: "b", selected: false, sizeBytes: 0 },
      ],
      itemCount: 2,
      selectedItemCount: 1,
      totalSizeBytes: 5,
      selectedSizeBytes: 5,
      parseWarnings: [],
      updatedAt: "then",
    },
    agentConfigSelection: { a: true, b: false },
    agentThreadHistory: {
      items: [
        { id: "x", scope: "other_project", warning: { code: "big", message: "", details: {} } },
        { id: "y", scope: "current_project", title: null, sourcePath: "", warning: null },
      ],
      totalSizeBytes: 9,
      selectedSizeBytes: 7,
      warningCount: 1,
      scanWarnings: [{ code: "unknown", message: "", details: {} }],
    },
    agentThreadHistorySelection: { x: true, y: false },
  });
});

const done = { status: "reviewable" };
// Two finished scans of five give 40, as the parser adds the rows that are missing here, and 2 of
// 3 bytes round to 67. Without a total there is nothing to divide by, so the result is null unless
// the upload is committed.
test.each([
  ["two scans of five", { phase: "local_scan_running", scanState: { databases: done, services: done } }, 40],
  ["in review", { phase: "awaiting_setup_review" }, 100],
  ["packing", { phase: "packaging_bundle" }, 35],
  ["sending", { phase: "uploading_bundle", upload: { uploadedBytes: 2, totalBytes: 3 } }, 67],
  ["sending an unknown size", { phase: "uploading_bundle", upload: { totalBytes: null } }, null],
  ["with the service", { phase: "remote_provisioning", upload: { status: "committed" } }, 100],
])("shows the progress of the current phase: %s", (_name, stored, percent) => {
  expect(show(stored).progressPercent).toBe(percent);
});

// Expected are the confirmed, transferring, uploaded and total bytes. In the first row 4.4 becomes
// 4, and 9 is cut to the 6 that still fit into 10. Without a total nothing is cut: NaN counts as
// 0, and 0 + 3 gives 3.
test.each([
  [{ confirmedBytes: 4.4, transferringBytes: 9, totalBytes: 10 }, [4, 6, 10, 10]],
  [{ confirmedBytes: 12, transferringBytes: -1, totalBytes: 10 }, [10, 0, 10, 10]],
  [{ confirmedBytes: Number.NaN, transferringBytes: 3, totalBytes: null }, [0, 3, 3, null]],
])("the counters of an upload add up: %j", (counters, expected) => {
  const upload = createUploadState();
  setUploadProgressState({ ...counters, upload });
  const { confirmedBytes, totalBytes, transferringBytes, uploadedBytes } = upload;
  expect([confirmedBytes, transferringBytes, uploadedBytes, totalBytes]).toEqual(expected);
});

// The blank script in the second row counts as given, so it stays empty although the status is
// "ready". In the last row the missing origin decides, even with a known branch.
test.each([
  [{ repo }, "ready", "main", "git fetch origin"],
  [{ repo, branch: "next", startupScript: " " }, "ready", "next", ""],
  [{ repo: { ...repo, originDefaultBranch: null } }, "unknown_branch", null, ""],
  [{ repo: { ...repo, origin: null } }, "no_origin", "main", ""],
])(
  "recommends a start-up script for copies of a machine if none is given and origin and branch are known: case %#",
  (input, status, branch, script) => {
    const setup = createForkStartupScriptSetup(input);
    expect(setup).toMatchObject({ recommendationStatus: status, recommendationBranch: branch });
    // Every string includes an empty one, so the second half is what proves that no script came
    // back where none is expected.
    expect(setup.startupScript.includes(script) && !!setup.startupScript === !!script).toBe(true);
  },
);
